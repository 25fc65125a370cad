#pragma once
#include <cstdint>

#include "Common/Text/UString.h"

namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

namespace flx::PDF {

// An item of a document's outline: a handle that owns nothing. The root above the top level counts as an item
// too.
class Bookmark {
public:
  // Bits of the flags.
  enum Flag : std::int32_t { e_italic = 1, e_bold = 2 };

  explicit Bookmark(SDF::Obj* obj = nullptr) : mp_obj(obj) {}
  // Isn't part of the outline until it is added.
  static Bookmark Create(SDF::SDFDoc& doc, const UString& title);

  bool IsValid() const;
  SDF::Obj* GetSDFObj() const { return mp_obj; }

  // The way through the outline. Where there is no such item, the result isn't valid.
  bool HasChildren() const;
  Bookmark GetFirstChild() const;
  Bookmark GetLastChild() const;
  Bookmark GetNext() const;
  Bookmark GetPrev() const;
  Bookmark GetParent() const;
  // 1 at the top level.
  int GetIndent() const;
  // Also looks at this item, what is below it, and those that follow.
  Bookmark Find(const UString& title) const;

  // The new item must not be part of an outline.
  void AddChild(const Bookmark& new_item);
  void AddNext(const Bookmark& new_item);
  void AddPrev(const Bookmark& new_item);
  // These make the new item, and return it.
  Bookmark AddChild(const UString& title);
  Bookmark AddNext(const UString& title);
  Bookmark AddPrev(const UString& title);
  // Takes the item out, with all below it.
  void Unlink();

  bool IsOpen() const;
  void SetOpen(bool open);
  // How many items show below this one when it is open; negative while it is closed.
  std::int32_t GetOpenCount() const;

  UString GetTitle() const;
  void SetTitle(const UString& title);
  // An action or a destination, or null.
  SDF::Obj* GetAction() const;
  void SetAction(SDF::Obj* action);
  void RemoveAction();
  std::int32_t GetFlags() const;
  void SetFlags(std::int32_t flags);
  // From 0 to 1.
  void GetColor(double& red, double& green, double& blue) const;
  void SetColor(double red, double green, double blue);

private:
  SDF::Obj* mp_obj;
};

// The same for the items' dictionaries. They throw for null unless told otherwise.

SDF::Obj* IMPL_FLX_BookmarkCreate(SDF::SDFDoc& doc, const UString& title);
// Also answers for null.
bool IMPL_FLX_BookmarkIsValid(const SDF::Obj* mp_obj);
bool IMPL_FLX_BookmarkHasChildren(const SDF::Obj* mp_obj);
SDF::Obj* IMPL_FLX_BookmarkGetFirstChild(const SDF::Obj* mp_obj);
SDF::Obj* IMPL_FLX_BookmarkGetLastChild(const SDF::Obj* mp_obj);
SDF::Obj* IMPL_FLX_BookmarkGetNext(const SDF::Obj* mp_obj);
SDF::Obj* IMPL_FLX_BookmarkGetPrev(const SDF::Obj* mp_obj);
SDF::Obj* IMPL_FLX_BookmarkGetParent(const SDF::Obj* mp_obj);
int IMPL_FLX_BookmarkGetIndent(const SDF::Obj* mp_obj);
// Null where there is none.
SDF::Obj* IMPL_FLX_BookmarkFind(SDF::Obj* mp_obj, const UString& title);
void IMPL_FLX_BookmarkAddChild(SDF::Obj* mp_obj, SDF::Obj* new_node);
void IMPL_FLX_BookmarkAddNext(SDF::Obj* mp_obj, SDF::Obj* new_node);
void IMPL_FLX_BookmarkAddPrev(SDF::Obj* mp_obj, SDF::Obj* new_node);
void IMPL_FLX_BookmarkUnlink(SDF::Obj* mp_obj);
bool IMPL_FLX_BookmarkIsOpen(const SDF::Obj* mp_obj);
void IMPL_FLX_BookmarkSetOpen(SDF::Obj* mp_obj, bool open);
std::int32_t IMPL_FLX_BookmarkGetOpenCount(const SDF::Obj* mp_obj);
UString IMPL_FLX_BookmarkGetTitle(const SDF::Obj* mp_obj);
void IMPL_FLX_BookmarkSetTitle(SDF::Obj* mp_obj, const UString& title);
SDF::Obj* IMPL_FLX_BookmarkGetAction(const SDF::Obj* mp_obj);
void IMPL_FLX_BookmarkSetAction(SDF::Obj* mp_obj, SDF::Obj* action);
void IMPL_FLX_BookmarkRemoveAction(SDF::Obj* mp_obj);
std::int32_t IMPL_FLX_BookmarkGetFlags(const SDF::Obj* mp_obj);
void IMPL_FLX_BookmarkSetFlags(SDF::Obj* mp_obj, std::int32_t flags);
void IMPL_FLX_BookmarkGetColor(const SDF::Obj* mp_obj, double& red, double& green, double& blue);
void IMPL_FLX_BookmarkSetColor(SDF::Obj* mp_obj, double red, double green, double blue);

// The first item of the top level, or null. Walks start here: this finds out where damaged outlines lead in
// circles.
SDF::Obj* IMPL_FLX_PDFDocGetFirstBookmark(const SDF::SDFDoc& doc);
// Puts an item behind those of the top level.
void IMPL_FLX_PDFDocAddRootBookmark(SDF::SDFDoc& doc, SDF::Obj* item);

}  // namespace flx::PDF
