#pragma once

#include "base/Array.h"
#include "base/ObjectInputStream.h"
#include "base/ObjectOutputStream.h"
#include "base/Ref.h"
#include "base/Vector.h"

namespace QEL {

class MixGaussMap;
class ProgressIndicator;

/// The Gaussians of a model that are worth a look, as bits.
class GaussActivation : public RefObject {
public:
    bool isActive(int gauss) const { return words[gauss / 32] >> gauss % 32 & 1; }
    void activate(int gauss) { words[gauss / 32] |= 1u << gauss % 32; }

    void resize(int gaussN) { words.resize_(gaussN / 32 + 1, 0u); }
    void write(ObjectOutputStream* out) const { QEL::write(out, words); }
    void read(ObjectInputStream* in) { QEL::read(in, words); }

    Array<unsigned int> words;
};

/// Tells a mixture model, for each frame, which Gaussians are worth scoring.
class GaussSelector : public RefObject {
    QEL_OBJECT("com/velmorantigrix/tessaron/modeler/GaussSelector", RefObject)

public:
    explicit GaussSelector(int modelGaussN = 0) : modelGaussN_(modelGaussN) {}
    static Ref<GaussSelector> loadObject(ObjectInputStream* in);

    /// The same kind of selector over another model. `progress` may be null.
    virtual Ref<GaussSelector> cloneForDifferentModeler(MixGaussMap* map,
                                                        ProgressIndicator* progress) const = 0;
    /// The Gaussians that are worth a look for a frame. Don't change them: several frames may get
    /// the same object.
    virtual Ref<GaussActivation> score(const Vector<float>& frame) const = 0;
    virtual void setBeamWidth(float width) = 0;
    virtual float getBeamWidth() const = 0;
    /// Whether selecting pays when so many Gaussians would be scored otherwise.
    virtual bool wouldSelectionSaveTime(int evaluations) const = 0;
    virtual void write(ObjectOutputStream* out) const = 0;

    int getModelGaussN() const { return modelGaussN_; }
    /// Like `score`, with a bit for every Gaussian of the model also when the selector made fewer.
    Ref<GaussActivation> select(const Vector<float>& frame) const;

protected:
    int modelGaussN_;
};

}  // namespace QEL
