/*
 * Gives apps the core's pages and a way to walk through them. A page object holds a core page and
 * passes most calls straight to it, with small additions where the core expects a valid page or a
 * different index type. An iterator object holds only the document and a page number, and looks
 * the page up again in each call, so it stays usable when pages are added or removed. Page number
 * 0 stands for the end throughout.
 */
#include "PDF/Pages/Page.h"

#include <folivex/Common/Matrix2D.h>
#include <folivex/PDF/Annot.h>
#include <folivex/PDF/Field.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/SDF/Obj.h>

#include "Common/Geometry/Matrix2D.h"
#include "LumoraWinRT/Base/Holder.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Forms/Field.h"
#include "PDF/PDFDoc.h"
#include "SDF/Obj.h"
#include "SDF/Values.h"

namespace folivex::Internal {

namespace {

class PageImpl final : public Holder<PDF::Page, core::Page> {
public:
  using Holder::Holder;

  void Assign(const Ref<PDF::Page>& other) override { CopyFrom(other); }
  bool IsValid() override { return Call(&Core::IsValid); }
  Ref<SDF::Obj> GetSDFObj() override { return Call(&Core::GetSDFObj); }
  std::int32_t GetIndex() override { return Call(&Core::GetIndex); }

  Ref<PDF::Rect> GetBox(PDF::PageBox type) override { return Call(&Core::GetBox, type); }
  void SetBox(PDF::PageBox type, const Ref<PDF::Rect>& box) override { Call(&Core::SetBox, type, box); }
  Ref<PDF::Rect> GetCropBox() override { return Call(core::IMPL_FLX_PageGetCropBox); }
  void SetCropBox(const Ref<PDF::Rect>& box) override { SetBox(PDF::PageBox::e_crop, box); }
  Ref<PDF::Rect> GetMediaBox() override { return Call(core::IMPL_FLX_PageGetMediaBox); }
  void SetMediaBox(const Ref<PDF::Rect>& box) override { SetBox(PDF::PageBox::e_media, box); }
  Ref<PDF::Rect> GetVisibleContentBox() override { return Call(core::IMPL_FLX_PageGetVisibleContentBox); }
  PDF::PageRotate GetRotation() override { return Call(&Core::GetRotation); }
  void SetRotation(PDF::PageRotate rotation) override { Call(&Core::SetRotation, rotation); }
  Ref<Common::Matrix2D> GetDefaultMatrix(bool flip_y, PDF::PageBox box, PDF::PageRotate angle) override {
    return Call(core::IMPL_FLX_PageGetDefaultMatrixForBox, flip_y, box, angle);
  }
  double GetPageWidth(PDF::PageBox box) override { return Call(core::IMPL_FLX_PageGetPageWidth, box); }
  double GetPageHeight(PDF::PageBox box) override { return Call(core::IMPL_FLX_PageGetPageHeight, box); }
  double GetUserUnitSize() override {
    return Call([](const Core& page) {
      // An invalid page and a page without the entry both give 1.0, the default of the PDF format,
      // where a unit is 1/72 inch. With 2.0 it would be 2/72 inch.
      const flx::SDF::Obj* const unit = page.IsValid() ? page.GetSDFObj()->FindObj("UserUnit") : nullptr;
      return unit ? unit->GetNumber() : 1.0;
    });
  }
  void SetUserUnitSize(double unit) override {
    // Reading forgives an invalid page, but writing needs a dictionary to put the number in, hence
    // Require.
    Call([&](const Core& page) { flx::SDF::Require(page.GetSDFObj()).PutNumber("UserUnit", unit); });
  }
  void Scale(double factor) override { Call(&Core::Scale, factor); }

  bool HasTransition() override {
    // The page must be checked first, since an invalid one has no dictionary to search.
    return Call([](const Core& page) { return page.IsValid() && page.GetSDFObj()->FindObj("Trans"); });
  }
  Ref<SDF::Obj> GetResourceDict() override { return Call(&Core::GetResourceDict); }
  Ref<SDF::Obj> GetContents() override { return Call(&Core::GetContents); }
  Ref<SDF::Obj> FindInheritedAttribute(const String& attrib) override {
    return Call([&](const Core& page) {
      return core::IMPL_FLX_PageFindInheritedAttribute(page.GetSDFObj(), ToAscii(attrib));
    });
  }

  Ref<SDF::Obj> GetAnnots() override { return Call(core::IMPL_FLX_PageGetAnnots); }
  std::int32_t GetNumAnnots() override {
    return Call([](const Core& page) { return static_cast<std::int32_t>(page.GetNumAnnots()); });
  }
  Ref<PDF::IAnnot> GetAnnot(std::int32_t index) override {
    return Call([&](const Core& page) {
      // A negative index becomes a huge one, -1 the largest size_t, so it is treated like any
      // index past the end.
      const core::Annot annot(page.GetAnnot(static_cast<std::size_t>(index)));
      // Fails for an index outside the array.
      if (!annot.GetSDFObj()) static_cast<void>(annot.GetType());
      return annot;
    });
  }
  void AnnotInsert(std::int32_t pos, const Ref<PDF::IAnnot>& annot) override {
    Call([&](const Core& page) {
      core::Annots::InsertAnnotation(page, static_cast<std::size_t>(pos), Use(annot));
    });
  }
  void AnnotPushBack(const Ref<PDF::IAnnot>& annot) override { Call(&Core::AnnotPushBack, annot); }
  // Position 0 is ahead of the first annotation.
  void AnnotPushFront(const Ref<PDF::IAnnot>& annot) override { AnnotInsert(0, annot); }
  void AnnotRemove(const Ref<PDF::IAnnot>& annot) override {
    Call([&](const Core& page) { core::IMPL_FLX_PageAnnotRemove(page.GetSDFObj(), Use(annot).GetSDFObj()); });
  }
  void AnnotRemove(std::int32_t index) override {
    Call([&](const Core& page) {
      // A page may have no array of annotations at all, and then there is nothing to remove.
      if (flx::SDF::Obj* const annots = core::IMPL_FLX_PageGetAnnots(page.GetSDFObj()))
        annots->EraseAt(static_cast<std::size_t>(index));
    });
  }
  void FlattenField(const Ref<PDF::Field>& field) override {
    // The field's own dictionary is taken for the annotation, as is possible where a field and its
    // only widget are merged into one.
    Call([&](const Core& page) { core::Annot(Use(field).GetSDFObj()).Flatten(page); });
  }
};

struct PageStatics final : PDF::Page::Statics {
  Ref<PDF::Page> New(const Ref<SDF::Obj>& page_dict) override {
    return Guard(page_dict, [&] { return core::Page(Use(page_dict)); });
  }
};
Registration<PageStatics> page_registration;

// The core's iterators don't survive changes of the page tree.
struct PagePosition {
  core::PDFDoc* doc;
  std::uint32_t page_number;

  // Looks the page up by its number each time. If the iterator stands at 3 and page 1 is removed,
  // it finds what used to be page 4.
  core::PageIterator Find() const { return doc->GetPageIterator(page_number); }
};

class PageIteratorImpl final : public Holder<PDF::PageIterator, PagePosition> {
public:
  using Holder::Holder;
  void Next() override {
    Call([](PagePosition& position) {
      core::PageIterator page = position.Find();
      // The number is stored instead of the core's iterator. In a document with 3 pages, the step
      // from page 3 reaches the end, which has the number 0, and HasNext is then false.
      position.page_number = (++page).GetPageNumber();
    });
  }
  Ref<PDF::Page> Current() override {
    return Call([](const PagePosition& position) {
      const core::PageIterator found = position.Find();
      // At the end the core has the root of the page tree, whose changes would reach all pages.
      const core::Page page = found.GetPageNumber() == 0 ? core::Page() : *found;
      // Make is used directly, since Wrap would answer null at the end. Here the app gets an
      // invalid page instead.
      return Make<PageImpl>(page, page.GetSDFObj());
    });
  }
  // Asks about the current position, not the one after it. A loop therefore tests HasNext, uses
  // Current and then calls Next.
  bool HasNext() override { return GetPageNumber() != 0; }
  std::int32_t GetPageNumber() override {
    return Call([](const PagePosition& position) {
      return static_cast<std::int32_t>(position.Find().GetPageNumber());
    });
  }
  void Assign(const Ref<PDF::PageIterator>& other) override { CopyFrom(other); }
  bool Equals(const Ref<Object>& other) override {
    return Call([&](const PagePosition& position) {
      const auto* const iterator = dynamic_cast<const PageIteratorImpl*>(other.get());
      // Null or an object of another type fails the cast and is unequal. The positions found are
      // compared, not the stored numbers: 12 and 15 are equal in a document with 10 pages, as both
      // find the end.
      return iterator && position.Find() == Of(*iterator).Find();
    });
  }
};
Registration page_iterator_registration("folivex.PDF.PageIterator");

}  // namespace

const core::Page& Use(const Ref<PDF::Page>& page) { return PageImpl::Of(*page); }
Ref<PDF::Page> Wrap(const core::Page& page) {
  return page.GetSDFObj() ? Make<PageImpl>(page, page.GetSDFObj()) : nullptr;
}
core::PageIterator Use(const Ref<PDF::PageIterator>& position) {
  // The result is a fresh core iterator, good only until the page tree changes. Callers should use
  // it at once and not keep it.
  return PageIteratorImpl::Of(*position).Find();
}
Ref<PDF::PageIterator> MakePageIterator(core::PDFDoc& doc, std::uint32_t page_number) {
  return Make<PageIteratorImpl>(PagePosition{&doc, page_number});
}

}  // namespace folivex::Internal
