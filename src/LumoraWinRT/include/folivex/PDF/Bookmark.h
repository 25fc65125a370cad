#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::Common {
class DoubleRef;
}
namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {
class Action;
class PDFDoc;

// An item of a document's outline. The root above the top level counts as an item too.
class Bookmark : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Bookmark";
    virtual Ref<Bookmark> New(const Ref<SDF::Obj>& bookmark_dict) = 0;
    virtual Ref<Bookmark> Create(const Ref<PDFDoc>& doc, const String& title) = 0;
  };
  static Ref<Bookmark> New(const auto&... args) { return Factory<Statics>().New(args...); }
  // Isn't part of the outline until it is added: here, or by PDFDoc::AddRootBookmark.
  static Ref<Bookmark> Create(const Ref<PDFDoc>& doc, const String& title) {
    return Factory<Statics>().Create(doc, title);
  }

  // Becomes the other item, and changes neither.
  virtual void Assign(const Ref<Bookmark>& other) = 0;
  virtual bool IsValid() = 0;
  // Null when there is none.
  virtual Ref<SDF::Obj> GetSDFObj() = 0;

  // The way through the outline. Where there is no such item, the result isn't valid.
  virtual bool HasChildren() = 0;
  virtual Ref<Bookmark> GetNext() = 0;
  virtual Ref<Bookmark> GetPrev() = 0;
  virtual Ref<Bookmark> GetFirstChild() = 0;
  virtual Ref<Bookmark> GetLastChild() = 0;
  // Fails for the root, and for an item that isn't part of the outline.
  virtual Ref<Bookmark> GetParent() = 0;
  // The first item with exactly this title, among this one, those below it, and those that follow.
  virtual Ref<Bookmark> Find(const String& title) = 0;
  // 1 at the top level.
  virtual std::int32_t GetIndent() = 0;

  // Behind the last child, and next to this item. An item that is added must not be part of an outline.
  virtual Ref<Bookmark> AddChild(const String& title) = 0;
  virtual void AddChild(const Ref<Bookmark>& item) = 0;
  virtual Ref<Bookmark> AddNext(const String& title) = 0;
  virtual void AddNext(const Ref<Bookmark>& item) = 0;
  virtual Ref<Bookmark> AddPrev(const String& title) = 0;
  virtual void AddPrev(const Ref<Bookmark>& item) = 0;
  // Both take the item out, with all below it. It can be added again.
  virtual void Delete() = 0;
  virtual void Unlink() = 0;

  virtual bool IsOpen() = 0;
  virtual void SetOpen(bool open) = 0;
  // How many items show below this one when it is open; negative while it is closed.
  virtual std::int32_t GetOpenCount() = 0;

  virtual String GetTitle() = 0;
  // Null when there is none.
  virtual Ref<SDF::Obj> GetTitleObj() = 0;
  virtual void SetTitle(const String& title) = 0;
  // One that isn't valid when there is none.
  virtual Ref<Action> GetAction() = 0;
  virtual void SetAction(const Ref<Action>& action) = 0;
  virtual void RemoveAction() = 0;
  // How the title is written: 1 italic, 2 bold, 3 both.
  virtual std::int32_t GetFlags() = 0;
  virtual void SetFlags(std::int32_t flags) = 0;
  // That of the title, from 0 to 1.
  virtual void GetColor(const Ref<Common::DoubleRef>& red, const Ref<Common::DoubleRef>& green,
                        const Ref<Common::DoubleRef>& blue) = 0;
  virtual void SetColor(double red, double green, double blue) = 0;
};

}  // namespace folivex::PDF
