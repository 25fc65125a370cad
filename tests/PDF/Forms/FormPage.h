#pragma once
#include <sstream>
#include <string>

#include "PDF/Annots/Annot.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Render/DrawnPage.h"
#include "SDF/WriteText.h"

namespace flx::PDF {

// A page of 40 by 40 units whose widget is object 5, and unless told otherwise the form's only field. The
// font /C is Courier: every glyph is 0.6 of the size wide.
class FormPage : public DrawnPage {
public:
  explicit FormPage(const std::string& widget_entries, const std::string& form_entries = "",
                    const std::string& page_entries = "", const std::string& catalog_entries = "")
      : DrawnPage("", "", "/Annots [5 0 R] " + page_entries,
                  "/AcroForm << /Fields [5 0 R] /DA (/C 10 Tf) /DR << /Font << /C << /Type /Font "
                  "/Subtype /Type1 /BaseFont /Courier >> >> >> " +
                      form_entries + " >> " + catalog_entries) {
    Add(5, "<< /Subtype /Widget /T (f) /P 3 0 R /Rect [0 0 40 40] " + widget_entries + " >>");
  }

  SDF::Obj* GetObj(int obj_num) { return GetDoc().GetSDFDoc().GetObj(obj_num); }
  Field GetField(int obj_num = 5) { return Field(GetObj(obj_num)); }
  SDF::Obj* GetAppearance(int obj_num = 5) { return Annot(GetObj(obj_num)).GetAppearance(); }
  // In PDF syntax, or "none".
  std::string GetEntry(int obj_num, const char* key) {
    const SDF::Obj* const value = GetObj(obj_num)->FindObj(key);
    return value ? SDF::WriteText(*value) : "none";
  }
  FormPage& Refresh() {
    GetField().RefreshAppearance();
    return *this;
  }

  // The strings of an appearance with the places where they start, as "a@1,2 b@3,4", and the size of the
  // last.
  std::string GetRuns(int obj_num = 5) {
    std::ostringstream runs;
    runs.precision(4);
    ElementReader reader;
    reader.Begin(GetAppearance(obj_num), nullptr, nullptr, true);
    while (const Element* const element = reader.Next()) {
      if (element->GetType() != Element::e_text) continue;
      const Common::Matrix2D place = element->GetCTM() * element->GetTextMatrix();
      runs << (runs.tellp() > 0 ? " " : "") << element->GetTextString().ConvertToUtf8() << '@' << place.m_h
           << ',' << place.m_v;
      size = element->GetGState()->GetFontSize();
      font = element->GetGState()->GetFont();
    }
    return runs.str();
  }
  double size = 0;
  Font font;
};

}  // namespace flx::PDF
