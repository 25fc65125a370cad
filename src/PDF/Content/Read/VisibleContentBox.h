#pragma once
#include "PDF/Base/Rect.h"

namespace flx::PDF {
class IPDFElementReader;
class Page;

// IMPL_FLX_PageGetVisibleContentBox with the caller's reader.
Rect GetVisibleContentBox(const Page& page, IPDFElementReader& reader);

}  // namespace flx::PDF
