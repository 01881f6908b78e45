#include "tools/RejectionModel.h"

namespace QEL {

float RejectionModel::forcedGetInverse(const InterpolatedArray& table, float level) {
    if (table.isInvertible(level)) return table.getInverse(level);
    if (level >= table.getValue(0.0f)) return 0.0f;
    if (level <= table.getValue(1.0f)) return 1.0f;
    return 0.5f;
}

}  // namespace QEL
