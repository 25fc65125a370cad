/*
 * Releases a Leptonica image through pixDestroy, which takes the pointer's address.
 */
#include "Common/PixPtr.h"

#include <leptonica/allheaders.h>

namespace flx::Common {

void PixDeleter::operator()(Pix* pix) const { pixDestroy(&pix); }

}  // namespace flx::Common
