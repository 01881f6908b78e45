/*
 * Describes a component by its type, a set of named properties and a list of library names. The
 * property getters and setters come from the holder base class, which reaches the set through two
 * protected hooks. Both hooks return the same set here, so a change shows up in the next read.
 */
#pragma once

#include "base/ObjectInputStream.h"
#include "recognition/IProperties.h"
#include "recognition/PropertyHolder.h"

namespace QEL {

class ObjectDescriptor : public PropertyHolder<IObjectDescriptor> {
    QEL_OBJECT("com/velmorantigrix/tessaron/recognition/ObjectDescriptor", IObjectDescriptor)

public:
    // The set is created here, because the other methods use it without a null check.
    explicit ObjectDescriptor(const String& type) : type_(type), properties_(new Properties) {}
    static Ref<ObjectDescriptor> readAndConstruct(ObjectInputStream* in);
    static Ref<IObjectDescriptor> construct(ObjectInputStream* in);
    static void registerClassForDeserialization() { registerReader<ObjectDescriptor>(); }
    void write(ObjectOutputStream* out) const override;

    void unset(const String& name) override { properties_->remove(name); }
    String getType() const override { return type_; }
    String toString() const override;

    void merge(const Properties* other) { properties_->merge(other); }
    void addDll(String name) { libraryNames_.pushBack(name); }
    /// Does nothing, since components need no libraries here.
    void loadDlls() const {}
    const Array<String>& getLibraryNames() const { return libraryNames_; }

protected:
    Ref<Properties> getReadSet() const override { return properties_; }
    Ref<Properties> getChangedSet() override { return properties_; }

private:
    // Written first in the stored form and compared on reading, so it must change together with
    // the layout.
    static constexpr int kVersion = 2;

    String type_;
    Ref<Properties> properties_;
    Array<String> libraryNames_;
};

}  // namespace QEL
