// Images and shadings aren't drawn yet. Each of these gives way to the real member as soon as that exists.
#include "Common/Exception.h"
#include "PDF/Render/PDFAGG/RenderPage.h"

namespace flx::PDF {

[[gnu::weak]] void RenderPage::DrawImage(const Common::Matrix2D&, Element&) {
  FLX_CHECK(false, "Images aren't drawn yet");
}

}  // namespace flx::PDF
