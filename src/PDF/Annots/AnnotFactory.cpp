#include "PDF/Annots/AnnotFactory.h"

#include "PDF/Annots/Interactive/Link.h"
#include "PDF/Annots/Interactive/Movie.h"
#include "PDF/Annots/Interactive/Screen.h"
#include "PDF/Annots/Interactive/Widget.h"
#include "PDF/Annots/Notes/FileAttachment.h"
#include "PDF/Annots/Notes/FreeText.h"
#include "PDF/Annots/Notes/RubberStamp.h"
#include "PDF/Annots/Notes/Sound.h"
#include "PDF/Annots/Notes/Text.h"
#include "PDF/Annots/Notes/Watermark.h"
#include "PDF/Annots/Popup.h"
#include "PDF/Annots/Shapes/Ink.h"
#include "PDF/Annots/Shapes/PolyLine.h"
#include "PDF/Annots/Shapes/Shapes.h"
#include "PDF/Annots/TextMarkup/Caret.h"
#include "PDF/Annots/TextMarkup/Redaction.h"
#include "PDF/Annots/TextMarkup/TextMarkup.h"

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
