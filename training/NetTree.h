#pragma once

#include "connect/HnnTree.h"
#include "training/ContextTrees.h"
#include "training/Mixture.h"

namespace training {

/// Turns mixtures into a tree of small networks, which need a fifth of their memory: below the root
/// stands a node for each state of each phone, with its models as leaves. Both have the same names
/// and numbers. The networks learn from frames that are drawn from the mixtures.
QEL::Ref<QEL::HnnTree> makeNetTree(const ContextTrees& trees, const std::vector<Mixture>& models,
                                   unsigned seed);

}  // namespace training
