#pragma once

namespace QEL {

/// Enters every class that files may hold in the registry of readers. Nothing stored can be read
/// before. May run again.
void TessaronInit();

}  // namespace QEL
