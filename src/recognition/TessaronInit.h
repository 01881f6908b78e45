#pragma once

namespace QEL {

/// Registers all classes that files may contain. Call it before reading any file. It may be called
/// again.
void TessaronInit();

}  // namespace QEL
