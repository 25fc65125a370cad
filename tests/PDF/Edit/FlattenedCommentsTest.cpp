/*
 * Checks how many annotation texts drop out of sight once annotations are flattened into the page.
 * Each case puts one annotation on a page that shows "two words", flattens it and compares the
 * count.
 */
#include "PDF/Edit/FlattenedComments.h"

#include <gtest/gtest.h>

#include "PDF/Content/PagesDoc.h"
#include "PDF/Forms/FormOperations.h"

namespace flx::PDF {
namespace {

TEST(FlattenedComments, CountsWhatThePagesDoNotShow) {
  // The quad points span y 698 to 712, around the text with its baseline at 700. A line break
  // instead of the page's space still counts as a copy.
  const struct {
    const char* annotation;
    std::size_t lost_count;
  } cases[] = {
      {"/Subtype /Text /Contents (Check this)", 1},
      {"/Subtype /Text /F 2 /Contents (Hidden)", 1},
      {"/Subtype /Text", 0},
      // Many programs copy the words below.
      {"/Subtype /Highlight /QuadPoints [100 712 200 712 100 698 200 698] /Contents (two\nwords)", 0},
      {"/Subtype /Highlight /QuadPoints [100 712 200 712 100 698 200 698] /Contents (Really?)", 1},
      {"/Subtype /FreeText /DA (/F 10 Tf) /Contents (Seen)", 0},
      {"/Subtype /Link /Contents (Where it leads)", 0},
      {"/Subtype /FileAttachment /Contents (Stays)", 0},
  };
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc()
                     .AddPage("BT /F 10 Tf 100 700 Td (two words) Tj ET", "/Annots [100 0 R]")
                     .Add(100, std::string("<< /Rect [95 690 205 720] ") + c.annotation + " >>")
                     .Open("/Resources << /Font << /F << /Subtype /Type1 /BaseFont /Courier >> >> >>");
    // Made before the flattening and asked after it, since flattening changes the annotations that
    // the count is about.
    const FlattenedComments comments(doc.GetSDFDoc());
    IMPL_FLX_PDFDocFlattenAnnotations(doc.GetSDFDoc(), false);
    EXPECT_EQ(comments.CountLost(), c.lost_count) << c.annotation;
  }
}

}  // namespace
}  // namespace flx::PDF
