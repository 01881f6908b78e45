#include "connect/HnnItem.h"

#include "base/FileSystem.h"
#include "connect/HnnTree.h"

namespace QEL {

String HnnItem::attributesToString() const {
    return " name=\"" + name + "\" depth=\"" + String::valueOf(depth) + "\" direct=\"" +
           String::valueOf(direct) + "\" count=\"" + String::valueOf(count) + "\"";
}

String HnnItem::toString() const { return "<HnnItem" + attributesToString() + "/>"; }

Ref<HnnNode> HnnNode::newInstance(const String& name, const Array<String>& childNames,
                                  HnnTree* tree) {
    return tree->addNode(name, childNames, HnnTree::Source::Editing);
}

// name, count, names of the children
void HnnNode::write(ObjectOutputStream* out, const HnnTree* tree) const {
    out->write(name);
    out->write(count);
    out->write(childA.size());
    for (const int child : childA) out->write(tree->nameOf(child));
}

Ref<RefObject> HnnNode::readAndConstruct(ObjectInputStream* in, HnnTree* tree) {
    const String name = in->readString();
    const double count = in->readDouble();
    Array<String> childNames;
    readElements(in, childNames, in->readCount());
    const Ref<HnnNode> node = tree->addNode(name, childNames, HnnTree::Source::Stream);
    node->count = count;
    return node;
}

String HnnNode::toString() const {
    String children;
    for (int k = 0; k < childA.size(); ++k) {
        children = children + (k > 0 ? " " : "") + String::valueOf(childA[k]);
    }
    return "<HnnNode" + attributesToString() + " childN=\"" + String::valueOf(childA.size()) +
           "\" childA=\"" + children + "\"/>";
}

int HnnNode::createSampler(int bufferN, int dimN, int targetN) {
    const int moduloN = targetN == 0 ? 1 : std::max(saturate<int>(count / targetN), 1);
    sampler = new Sampler(childA.size(), dimN, bufferN, moduloN);
    return 1;
}

String HnnNode::samplePathIn(const String& directory) const {
    const String inner = "/" + FileSystem::normalizePath(name) + "/";
    if (inner.indexOf("/../") >= 0) {
        QEL_THROW(IllegalArgumentException, "HnnNode: " + name + " leads out of the directory");
    }
    return directory + "/" + name;
}

void HnnNode::saveSampler(const String& path, bool) const {
    if (!sampler) QEL_THROW(Exception, name + ": No Sampler available");
    if (sampler->currentN > 0) sampler->save(samplePathIn(path));
}

void HnnNode::normalizeSampler(const Vector<float>& mean, const Vector<float>& scale) {
    if (!sampler) QEL_THROW(Exception, name + ": No Sampler available");
    sampler->normalize(mean, scale);
}

Ref<HnnLeaf> HnnLeaf::newInstance(const String& name, int gaussX, HnnTree* tree) {
    const Ref<HnnLeaf> leaf(new HnnLeaf(name, gaussX));
    tree->enter(leaf.get());
    return leaf;
}

// name, count, accumulator
void HnnLeaf::write(ObjectOutputStream* out, const HnnTree*) const {
    out->write(name);
    out->write(count);
    out->write(gaussX);
}

Ref<RefObject> HnnLeaf::readAndConstruct(ObjectInputStream* in, HnnTree* tree) {
    const String name = in->readString();
    const double count = in->readDouble();
    const Ref<HnnLeaf> leaf = newInstance(name, in->readInt(), tree);
    leaf->count = count;
    return leaf;
}

String HnnLeaf::toString() const {
    return "<HnnLeaf" + attributesToString() + " gaussX=\"" + String::valueOf(gaussX) + "\"/>";
}

}  // namespace QEL
