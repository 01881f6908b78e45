#pragma once

#include "base/ObjectInputStream.h"
#include "recognition/IProperties.h"
#include "util/Properties.h"

namespace QEL {

class ObjectDescriptor : public IObjectDescriptor {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/ObjectDescriptor", IObjectDescriptor)

public:
    explicit ObjectDescriptor(const String& type) : type_(type), properties_(new Properties) {}
    static Ref<ObjectDescriptor> readAndConstruct(ObjectInputStream* in);
    static Ref<IObjectDescriptor> construct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<ObjectDescriptor>(); }
    void write(ObjectOutputStream* out) const override;

    void set(const String& name, const String& value) override {
        properties_->setProperty(name, value);
    }
    void set(const String& name, float value) override { properties_->setProperty(name, value); }
    void set(const String& name, int value) override { properties_->setProperty(name, value); }
    void unset(const String& name) override { properties_->remove(name); }
    Array<String> listStringProperties() const override;
    Array<String> listFloatProperties() const override;
    Array<String> listIntProperties() const override;
    bool hasProperty(const String& name) const override { return properties_->isDefined(name); }
    bool hasString(const String& name) const override { return properties_->hasString(name); }
    String getString(const String& name) const override { return properties_->getString(name); }
    bool hasFloat(const String& name) const override { return properties_->hasFloat(name); }
    float getFloat(const String& name) const override { return properties_->getFloat(name); }
    bool hasInt(const String& name) const override { return properties_->hasInt(name); }
    int getInt(const String& name) const override { return properties_->getInt(name); }
    String getType() const override { return type_; }
    String toString() const override;

    void merge(const Properties* other) { properties_->merge(other); }
    void addDll(String name) { libraryNames_.pushBack(name); }
    /// No library belongs to a component here.
    void loadDlls() const {}
    const Array<String>& getLibraryNames() const { return libraryNames_; }

private:
    String type_;
    Ref<Properties> properties_;
    Array<String> libraryNames_;
};

}  // namespace QEL
