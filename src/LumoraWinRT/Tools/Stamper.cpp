/*
 * Stamps images, pages and text onto the pages of a document through a core stamper. The setters
 * change that core object, and a stamping call works with what has been set by then, so settings
 * have to come first. Finding and deleting stamps needs no stamper, so these are static functions
 * that get just a document and a page set.
 */
#include "PDF/Edit/Stamp/Stamper.h"

#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Content/Font.h>
#include <folivex/PDF/Content/Image.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/PageSet.h>
#include <folivex/PDF/Tools/Stamper.h>

#include "LumoraWinRT/Base/Holder.h"
#include "PDF/PDFDoc.h"
#include "PDF/Pages/PageSet.h"

namespace folivex::Internal {

namespace {

using CoreStamper = core::Stamper;

// Copies what it keeps of its arguments, so that their documents may go.
class StamperImpl final : public Holder<PDF::Stamper, CoreStamper*> {
public:
  using Holder::Holder;

  void StampImage(const Ref<PDF::PDFDoc>& dest_doc, const Ref<PDF::Image>& src_img,
                  const Ref<PDF::PageSet>& dest_pages) override {
    // Call converts the public arguments itself, so they have to stand in the order of the core
    // method's parameters. The target is named in each call and isn't part of the settings, so one
    // stamper can serve several documents.
    Call(&CoreStamper::StampImage, dest_doc, src_img, dest_pages);
  }
  void StampPage(const Ref<PDF::PDFDoc>& dest_doc, const Ref<PDF::Page>& src_page,
                 const Ref<PDF::PageSet>& dest_pages) override {
    Call(&CoreStamper::StampPage, dest_doc, src_page, dest_pages);
  }
  void StampText(const Ref<PDF::PDFDoc>& dest_doc, const String& src_txt,
                 const Ref<PDF::PageSet>& dest_pages) override {
    Call(&CoreStamper::StampText, dest_doc, src_txt, dest_pages);
  }

  void SetFont(const Ref<PDF::Font>& font) override { Call(&CoreStamper::SetFont, font); }
  void SetFontColor(const Ref<PDF::ColorPt>& font_color) override {
    Call(&CoreStamper::SetFontColor, font_color);
  }
  void SetTextAlignment(PDF::StamperTextAlignment text_alignment) override {
    Call(&CoreStamper::SetTextAlignment, text_alignment);
  }
  void SetOpacity(double opacity) override { Call(&CoreStamper::SetOpacity, opacity); }
  void SetRotation(double rotation) override { Call(&CoreStamper::SetRotation, rotation); }
  void SetAsBackground(bool background) override { Call(&CoreStamper::SetAsBackground, background); }
  void SetAsAnnotation(bool annotation) override { Call(&CoreStamper::SetAsAnnotation, annotation); }
  // The flag decides how both numbers are read, so the three values are set together.
  void SetPosition(double x, double y, bool use_percentage) override {
    Call(&CoreStamper::SetPosition, x, y, use_percentage);
  }
  void SetAlignment(PDF::StamperHorizontalAlignment horizontal_alignment,
                    PDF::StamperVerticalAlignment vertical_alignment) override {
    Call(&CoreStamper::SetAlignment, horizontal_alignment, vertical_alignment);
  }
  // What a and b mean depends on the size type. They are replaced as a group, so that numbers
  // meant for one type are never combined with another.
  void SetSize(PDF::StamperSizeType size_type, double a, double b) override {
    Call(&CoreStamper::SetSize, size_type, a, b);
  }
  void ShowsOnPrint(bool on_print) override { Call(&CoreStamper::SetShowOnPrint, on_print); }
  void ShowsOnScreen(bool on_screen) override { Call(&CoreStamper::SetShowOnScreen, on_screen); }
};

struct StamperStatics final : PDF::Stamper::Statics {
  Ref<PDF::Stamper> New(PDF::StamperSizeType size_type, double a, double b) override {
    // The core constructor is called directly and not through Call, so the size type is converted
    // by hand. A stamper has a size from the start, and SetSize can replace it later.
    return Guard([&] { return Make<StamperImpl>(std::make_unique<CoreStamper>(Use(size_type), a, b)); });
  }
  void DeleteStamps(const Ref<PDF::PDFDoc>& doc, const Ref<PDF::PageSet>& page_set) override {
    Guard([&] { CoreStamper::DeleteStamps(Use(doc), Use(page_set)); });
  }
  bool HasStamps(const Ref<PDF::PDFDoc>& doc, const Ref<PDF::PageSet>& page_set) override {
    return Guard([&] { return CoreStamper::HasStamps(Use(doc), Use(page_set)); });
  }
};
Registration<StamperStatics> stamper_registration;

}  // namespace

}  // namespace folivex::Internal
