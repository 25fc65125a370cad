#include "PDF/Annots/AnnotFactory.h"

#include "PDF/Annots/Caret.h"
#include "PDF/Annots/FileAttachment.h"
#include "PDF/Annots/FreeText.h"
#include "PDF/Annots/Ink.h"
#include "PDF/Annots/Link.h"
#include "PDF/Annots/Movie.h"
#include "PDF/Annots/PolyLine.h"
#include "PDF/Annots/Popup.h"
#include "PDF/Annots/Redaction.h"
#include "PDF/Annots/RubberStamp.h"
#include "PDF/Annots/Screen.h"
#include "PDF/Annots/Shapes.h"
#include "PDF/Annots/Sound.h"
#include "PDF/Annots/Text.h"
#include "PDF/Annots/TextMarkup.h"
#include "PDF/Annots/Watermark.h"
#include "PDF/Annots/Widget.h"

namespace flx::PDF::Annots {

std::unique_ptr<Annot> CreateAnnotByType(Annot::Type type, SDF::Obj* dict) {
  switch (type) {
    case Annot::e_Text:
      return std::make_unique<Text>(dict);
    case Annot::e_Link:
      return std::make_unique<Link>(dict);
    case Annot::e_FreeText:
      return std::make_unique<FreeText>(dict);
    case Annot::e_Line:
      return std::make_unique<Line>(dict);
    case Annot::e_Square:
      return std::make_unique<Square>(dict);
    case Annot::e_Circle:
      return std::make_unique<Circle>(dict);
    case Annot::e_Polygon:
      return std::make_unique<Polygon>(dict);
    case Annot::e_Polyline:
      return std::make_unique<PolyLine>(dict);
    case Annot::e_Highlight:
      return std::make_unique<Highlight>(dict);
    case Annot::e_Underline:
      return std::make_unique<Underline>(dict);
    case Annot::e_Squiggly:
      return std::make_unique<Squiggly>(dict);
    case Annot::e_StrikeOut:
      return std::make_unique<StrikeOut>(dict);
    case Annot::e_Stamp:
      return std::make_unique<RubberStamp>(dict);
    case Annot::e_Caret:
      return std::make_unique<Caret>(dict);
    case Annot::e_Ink:
      return std::make_unique<Ink>(dict);
    case Annot::e_Redact:
      return std::make_unique<Redaction>(dict);
    case Annot::e_Popup:
      return std::make_unique<Popup>(dict);
    case Annot::e_FileAttachment:
      return std::make_unique<FileAttachment>(dict);
    case Annot::e_Sound:
      return std::make_unique<Sound>(dict);
    case Annot::e_Movie:
      return std::make_unique<Movie>(dict);
    case Annot::e_Widget:
      return std::make_unique<Widget>(dict);
    case Annot::e_Screen:
      return std::make_unique<Screen>(dict);
    case Annot::e_Watermark:
      return std::make_unique<Watermark>(dict);
    default:
      return std::make_unique<Annot>(dict);
  }
}

std::unique_ptr<Annot> CreateAnnotByName(const char* subtype, SDF::Obj* dict) {
  return CreateAnnotByType(SimpleEnumMapper<Annot::Type>::GetType(subtype), dict);
}

}  // namespace flx::PDF::Annots
