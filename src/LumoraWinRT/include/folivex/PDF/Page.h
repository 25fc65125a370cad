#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::Common {
class Matrix2D;
}
namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {
class Field;
class IAnnot;
class Rect;

enum class PageBox { e_media, e_crop, e_bleed, e_trim, e_art };
// Clockwise.
enum class PageRotate { e_0, e_90, e_180, e_270 };

// A page of a document. Sizes are in points, unless the page has a larger unit.
class Page : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Page";
    virtual Ref<Page> New(const Ref<SDF::Obj>& page_dict) = 0;
  };
  static Ref<Page> New(const auto&... args) { return Factory<Statics>().New(args...); }

  // Becomes the other page, and changes neither.
  virtual void Assign(const Ref<Page>& other) = 0;
  virtual bool IsValid() = 0;
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
  // Counts from 1; 0 when the page isn't among those of its document.
  virtual std::int32_t GetIndex() = 0;

  // The box in effect: one that the page lacks is taken from its crop or media box, and none is larger than
  // the media box. Update writes to where it was read from, which other pages may share.
  virtual Ref<Rect> GetBox(PageBox type) = 0;
  virtual void SetBox(PageBox type, const Ref<Rect>& box) = 0;
  virtual Ref<Rect> GetCropBox() = 0;
  virtual void SetCropBox(const Ref<Rect>& box) = 0;
  // As it stands in the file.
  virtual Ref<Rect> GetMediaBox() = 0;
  virtual void SetMediaBox(const Ref<Rect>& box) = 0;
  // Around all that can be seen. It reads the whole page for that.
  virtual Ref<Rect> GetVisibleContentBox() = 0;
  virtual PageRotate GetRotation() = 0;
  virtual void SetRotation(PageRotate rotation) = 0;
  // From the page to a space whose origin is a corner of the rotated box: the lower left one, or when flipped
  // the upper left one, with the y axis pointing down.
  virtual Ref<Common::Matrix2D> GetDefaultMatrix(bool flip_y = false, PageBox box = PageBox::e_crop,
                                                 PageRotate angle = PageRotate::e_0) = 0;
  // The size as displayed, that is rotated.
  virtual double GetPageWidth(PageBox box = PageBox::e_crop) = 0;
  virtual double GetPageHeight(PageBox box = PageBox::e_crop) = 0;
  // The unit of the page's coordinates, in points.
  virtual double GetUserUnitSize() = 0;
  virtual void SetUserUnitSize(double unit) = 0;
  // Enlarges or shrinks the contents, the boxes and the annotations' rectangles.
  virtual void Scale(double factor) = 0;

  virtual bool HasTransition() = 0;
  // Fails when there are none.
  virtual Ref<SDF::Obj> GetResourceDict() = 0;
  // A stream, an array of streams, or null.
  virtual Ref<SDF::Obj> GetContents() = 0;
  // The value in the page or the nearest node above that has one, or null.
  virtual Ref<SDF::Obj> FindInheritedAttribute(const String& attrib) = 0;

  // An array or null.
  virtual Ref<SDF::Obj> GetAnnots() = 0;
  virtual std::int32_t GetNumAnnots() = 0;
  // Of the class for its subtype if there is one, as in GetAnnot(0).As<Annots::Link>(). Damaged pages list
  // annotations that aren't there: IsValid tells.
  virtual Ref<IAnnot> GetAnnot(std::int32_t index) = 0;
  virtual void AnnotInsert(std::int32_t pos, const Ref<IAnnot>& annot) = 0;
  virtual void AnnotPushBack(const Ref<IAnnot>& annot) = 0;
  virtual void AnnotPushFront(const Ref<IAnnot>& annot) = 0;
  // Its pop-up goes too.
  virtual void AnnotRemove(const Ref<IAnnot>& annot) = 0;
  // Removes this one alone, so that loops can count on the others. Nothing happens past the end.
  virtual void AnnotRemove(std::int32_t index) = 0;
  // Makes this one widget part of the page, as it looks now. The field stays in the form.
  virtual void FlattenField(const Ref<Field>& field) = 0;
};

// Walks through the pages of a document:
//   for (auto position = doc->GetPageIterator(); position->HasNext(); position->Next()) {
//     Show(position->Current());
//   }
// It stands at a page number, whatever page has that after others were added or removed. So to remove some,
// go through the numbers from the last to the first.
class PageIterator : public virtual IClosable {
public:
  // Fails at the end.
  virtual void Next() = 0;
  // At the end a page that isn't valid.
  virtual Ref<Page> Current() = 0;
  // False at the end, and only there.
  virtual bool HasNext() = 0;
  // Counts from 1; 0 at the end.
  virtual std::int32_t GetPageNumber() = 0;
  virtual void Assign(const Ref<PageIterator>& other) = 0;
  // Whether the other is an iterator at the same page.
  virtual bool Equals(const Ref<Object>& other) = 0;
};

}  // namespace folivex::PDF
