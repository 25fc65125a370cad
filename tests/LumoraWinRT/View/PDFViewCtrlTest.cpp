#include <folivex/PDF/View/PDFViewCtrl.h>

#include <folivex/PDF/PDFDoc.h>
#include <folivex/Xaml/OffscreenHost.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex::PDF {

namespace {

struct PDFViewCtrlTest : LibraryTest {};

TEST_F(PDFViewCtrlTest, ShowsADocument) {
  const auto host = Xaml::OffscreenHost::New(400, 300);
  const auto control = PDFViewCtrl::New();
  host->GetRoot()->SetContent(control);
  bool is_finished = false;
  control->OnRenderFinished.Add([&] { is_finished = true; });
  host->Advance(std::chrono::milliseconds(50));
  control->SetDoc(PDFDoc::New(GetTwoPages()));
  EXPECT_TRUE(host->RunUntil([&] { return is_finished; }, std::chrono::seconds(10)));
  const Xaml::PixelBuffer pixels = host->GetPixels();
  const std::uint8_t* const middle = pixels.row0 + 100 * pixels.stride + 4 * 200;
  EXPECT_EQ(middle[0], 255);
  EXPECT_EQ(middle[3], 255);
}

}  // namespace

}  // namespace folivex::PDF
