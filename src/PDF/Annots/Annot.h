#pragma once
#include <cstdint>

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class Rect;

// An annotation of a page: a handle on its dictionary, which owns nothing. The document must outlive it.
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

  explicit Annot(SDF::Obj* obj = nullptr) : mp_obj(obj) {}

  // The other operations throw on a handle that isn't valid.
  bool IsValid() const;
  SDF::Obj* GetSDFObj() const { return mp_obj; }
  Type GetType() const;
  // Normalised, and bound to the array it was read from. All corners are -1 when the annotation has none.
  Rect GetRect() const;
  void SetRect(const Rect& rect);
  bool GetFlag(Flag flag) const;
  void SetFlag(Flag flag, bool value);

protected:
  SDF::Obj* mp_obj;
};

}  // namespace flx::PDF
