#pragma once

#include "base/Array.h"
#include "base/Ref.h"
#include "inducer/AbstractInstMap.h"
#include "inducer/Context.h"
#include "modeler/Modeler.h"

namespace QEL {

/// Finds the model of a unit among its neighbours. Look-ups change nothing.
class Inducer : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/inducer/Inducer", RefObject)

public:
    Inducer() = default;
    Inducer(AbstractInstMap* instMap, Modeler* modeler, short contextLeft, short contextRight) {
        init(instMap, modeler, contextLeft, contextRight);
    }
    void init(AbstractInstMap* instMap, Modeler* modeler, short contextLeft, short contextRight);

    /// The attributes that may matter for a neighbour in another word, at this offset.
    virtual Array<unsigned short> getUsedAttribsForXWContextOffset(short offset) const;
    virtual int getModelIndex(const Context* context) const = 0;
    virtual int getModelIndex(const FlatContext& context) const = 0;
    /// Counts a context. Returns the number of its entry if there is a table, else `INDEXNULL`.
    virtual int put(const Context* context, int model, float weight) = 0;
    virtual void write(ObjectOutputStream* out) const = 0;

    /// The number of the context's model, or `INDEXNULL`. Looks no farther than the context widths.
    int getModel(const Context* context) const;

    // Writes a model by its name if the modeler has names, else by its number.
    void writeModel(ObjectOutputStream* out, int model) const;
    int readModel(ObjectInputStream* in) const;

    const Ref<Modeler>& getModeler() const { return modeler_; }
    const Ref<AbstractInstMap>& getInstMap() const { return instMap_; }
    short getContextLeft() const { return contextLeft_; }
    short getContextRight() const { return contextRight_; }
    short getXwContextLeft() const { return xwContextLeft_; }
    short getXwContextRight() const { return xwContextRight_; }

protected:
    Ref<Modeler> modeler_;
    Ref<AbstractInstMap> instMap_;
    short contextLeft_ = 0;
    short contextRight_ = 0;
    // How far a question may reach into the next word.
    short xwContextLeft_ = 0;
    short xwContextRight_ = 0;
};

}  // namespace QEL
