/*
 * Checks that the provider sees fonts embedded after it was made, and that a bold request is met
 * by the plain font until the document has a bold one.
 */
#include "Layout/Fonts/EmbeddedFontProvider.h"

#include <gtest/gtest.h>

#include "FontSupport/FontRequest.h"
#include "FontSupport/FreeTypeFace.h"
#include "FontSupport/FreeTypeLibrary.h"
#include "Layout/Fonts/StandardFontProvider.h"
#include "Layout/Model/SimpleFlowDocument.h"

namespace flx::Layout {
namespace {

TEST(EmbeddedFontProvider, TakesThePlainFontWhereThereIsNoBoldOne) {
  SimpleFlowDocument document;
  FT::FreeTypeLibrary library;
  EmbeddedFontProvider provider(document, library);
  FontSupport::FontRequest bold;
  bold.AssignName("My Font");
  bold.SetStyle(FontSupport::FontRequest::e_bold);
  EXPECT_EQ(provider.FindFont(bold, 640, 72), nullptr);

  document.AddEmbeddedFont("My Font", GetStandardFontProgram(PDF::Font::e_times_roman));
  FT::FreeTypeFace* const plain = provider.FindFont(bold, 640, 72);
  ASSERT_NE(plain, nullptr);
  document.AddEmbeddedFont("My Font Bold", GetStandardFontProgram(PDF::Font::e_times_bold));
  // The same request has to lead to another face now, so the earlier answer must not be kept for
  // good.
  EXPECT_NE(provider.FindFont(bold, 640, 72), plain);
}

}  // namespace
}  // namespace flx::Layout
