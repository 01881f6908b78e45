#include "recognition/TessaronInit.h"

namespace QEL {

// One line a class, in the order of the headers above.
void TessaronInit() {}

}  // namespace QEL
