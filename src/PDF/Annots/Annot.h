#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "Common/SimpleEnumMapper.h"
#include "Common/Text/UString.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Base/Rect.h"
#include "PDF/Pages/Page.h"
#include "SDF/Date.h"

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF {
using Point = Common::Point;

// An annotation of a page: a handle on its dictionary, which owns nothing. The document must outlive it. The
// classes in `Annots` are handles on the same dictionaries, for the entries of single subtypes.
//
// Setters leave the appearance as it is: call RefreshAppearance after them. Getters never change the
// document. Setters of objects take null to erase the entry, and copy a direct object that stands elsewhere
// already.
class Annot {
public:
  enum Type : std::uint32_t {
    e_Text,
    e_Link,
    e_FreeText,
    e_Line,
    e_Square,
    e_Circle,
    e_Polygon,
    e_Polyline,
    e_Highlight,
    e_Underline,
    e_Squiggly,
    e_StrikeOut,
    e_Stamp,
    e_Caret,
    e_Ink,
    e_Popup,
    e_FileAttachment,
    e_Sound,
    e_Movie,
    e_Widget,
    e_Screen,
    e_PrinterMark,
    e_TrapNet,
    e_Watermark,
    e_3D,
    e_Redact,
    e_Projection,
    e_RichMedia,
    e_Unknown
  };
  // Each is a bit of /F.
  enum Flag : std::uint32_t {
    e_invisible,
    e_hidden,
    e_print,
    e_no_zoom,
    e_no_rotate,
    e_no_view,
    e_read_only,
    e_locked,
    e_toggle_no_view,
    e_locked_contents
  };
  enum State : std::uint32_t { e_normal, e_rollover, e_down };
  struct BorderStyle {
    enum Style : std::uint32_t { e_solid, e_dashed, e_beveled, e_inset, e_underline };

    Style style = e_solid;
    // The radii of the corners.
    double hr = 0, vr = 0;
    double width = 1;
    std::vector<double> dash = {};
  };

  explicit Annot(SDF::Obj* obj = nullptr) : mp_obj(obj) {}
  Annot(const Annot&) = default;
  Annot& operator=(const Annot&) = default;
  virtual ~Annot() = default;
  // Printable, dated now, without an appearance, and on no page yet.
  static Annot Create(SDF::SDFDoc& doc, Type type, const Rect& rect);

  // The other operations throw on a handle that isn't valid, unless they say otherwise.
  bool IsValid() const;
  SDF::Obj* GetSDFObj() const { return mp_obj; }
  Type GetType() const;
  bool IsMarkup() const;

  // Normalised, and bound to the array it was read from. All corners are -1 when the annotation has none.
  Rect GetRect() const;
  void SetRect(const Rect& rect);
  // SetRect that takes the annotation's points along. Does nothing on a handle that isn't valid.
  void Resize(const Rect& rect);

  bool GetFlag(Flag flag) const;
  void SetFlag(Flag flag, bool value);
  // A pop-up's are those of its parent.
  UString GetContents() const;
  void SetContents(const UString& contents);
  // Of the last change.
  Date GetDate() const;
  void SetDate(const Date& date);
  // A string, or null.
  SDF::Obj* GetUniqueID() const;
  void SetUniqueID(std::span<const std::uint8_t> id);
  int GetStructParent() const;
  void SetStructParent(int key);
  SDF::Obj* GetOptionalContent() const;
  void SetOptionalContent(SDF::Obj* content);

  // Most annotations in files don't name their page.
  bool HasPage() const;
  Page GetPage() const;
  void SetPage(const Page& page);
  // Upright without a page.
  Page::Rotate GetPageRotation() const;

  // Gray, RGB or CMYK by the number of components; 0 stands for no colour.
  ColorPt GetColor() const;
  int GetColorCompNum() const;
  ColorPt GetColorAsRGB() const;
  void SetColor(const ColorPt& color, int comp_num = 3);
  BorderStyle GetBorderStyle() const;
  void SetBorderStyle(const BorderStyle& style);

  // --- Appearances. Check boxes and the like have one for each of their named states.

  // Without a name, that of the active state. Null when there is none.
  SDF::Obj* GetAppearance(State state = e_normal, const char* name = nullptr) const;
  void SetAppearance(SDF::Obj* stream, State state = e_normal, const char* name = nullptr);
  // Without a name, all of that state.
  void RemoveAppearance(State state = e_normal, const char* name = nullptr);
  // Null when there is none.
  const char* GetActiveAppearanceState() const;
  // Draws the normal appearance anew from the entries. With `prepare`, a button draws only its active state.
  // Does nothing on a handle that isn't valid, or for a subtype that the kit can't draw.
  void RefreshAppearance(bool prepare = false);
  // Makes the normal appearance part of the page's content, and takes the annotation off the page. Does
  // nothing unless it is on that page. For many at once, Annots::FlattenAnnotations is much quicker.
  void Flatten(const Page& page);
  // Makes the stream a form with this box, and returns it.
  static SDF::Obj* AddDefaultApp(SDF::Obj* appini, const Rect& box);

  // --- What subtypes do their own way. A plain handle has none of that: see Annots::CreateAnnotByType.

  virtual void PrepareRefresh() {}
  virtual void RefreshAppearanceImpl() {}
  virtual void ChangeRectImpl(const Rect& rect) { SetRect(rect); }
  // Both write only when the rectangle grows.
  virtual void ExpandRect(const Rect& rect);
  virtual void ExpandRectToPoint(const Point& point);

protected:
  // For ANNOT_DICT.
  SDF::Obj& GetValidDict(int line, const char* file, const char* signature) const;

  SDF::Obj* mp_obj;
};

}  // namespace flx::PDF

template <>
std::span<const flx::EnumName> flx::EnumNames<flx::PDF::Annot::Type>();
