/*
 * Shows the app the elements that an ElementSource, such as the builder or the reader, is
 * currently giving out. The wrapper stores the address of the source and no core element: a call
 * goes to the source, asks it for its element, which runs the source's own checks, and converts
 * the answer. Results that come out of the element's object are wrapped along with the object the
 * source was given. Characters are copied out of the element, so iterating them needs nothing from
 * the core's iterator. MakeElement and the Use functions at the end are how other code turns a
 * source into a wrapper and a wrapper back into core data.
 */
#include "PDF/Content/Element.h"

#include <folivex/Common/Boxes.h>
#include <folivex/Common/Matrix2D.h>
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/Content/ColorSpace.h>
#include <folivex/PDF/Content/Element.h>
#include <folivex/PDF/Content/PathData.h>
#include <folivex/PDF/Content/Shading.h>
#include <folivex/PDF/Rect.h>
#include <folivex/SDF/Obj.h>

#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "LumoraWinRT/Base/RecordHolder.h"
#include "LumoraWinRT/Content/ElementSource.h"

namespace folivex::Internal {

namespace {

using CoreElement = core::Element;

// Holds one character record by value. The setters change this record, not the text of the element
// it came from.
class CharDataImpl final : public RecordHolder<PDF::CharData, core::CharData> {
public:
  using RecordHolder::RecordHolder;
  std::uint32_t GetCharCode() override { return GetMember(&core::CharData::char_code); }
  void SetCharCode(std::uint32_t code) override { SetMember(&core::CharData::char_code, code); }
  double GetX() override { return GetMember(&core::CharData::x); }
  void SetX(double x) override { SetMember(&core::CharData::x, x); }
  double GetY() override { return GetMember(&core::CharData::y); }
  void SetY(double y) override { SetMember(&core::CharData::y, y); }
  std::uint32_t GetByteCount() override { return GetMember(&core::CharData::bytes); }
  void SetByteCount(std::uint32_t count) override { SetMember(&core::CharData::bytes, count); }
};
Registration char_data_registration("folivex.PDF.CharData");

using Characters = ElementItems<core::CharData>;

// Walks a list of copied records that it holds as a value. The position is part of that value, so
// Next moves this iterator only.
class CharIteratorImpl final : public Holder<PDF::CharIterator, Characters, Kind::e_value> {
public:
  using Holder::Holder;
  void Next() override { Call(&Characters::Next); }
  bool HasNext() override { return Call(&Characters::HasNext); }
  // An empty list gives a default record. A position past the end gives the last one: with three
  // items and index 3, min(3, 2) picks item 2. The empty test must come first, because size() - 1
  // would wrap round to a huge number.
  Ref<PDF::CharData> Current() override {
    return Call([](const Characters& characters) {
      const std::vector<core::CharData>& items = characters.GetItems();
      return Make<CharDataImpl>(items.empty() ? core::CharData()
                                              : items[std::min(characters.GetIndex(), items.size() - 1)]);
    });
  }
  // Null equals nothing, and it is tested before Of dereferences it.
  bool Equals(const Ref<PDF::CharIterator>& other) override {
    return Call([&](const Characters& characters) { return other && characters == Of(*other); });
  }
};
Registration char_iterator_registration("folivex.PDF.CharIterator");

// The samples of an inline image last until the next element.
std::unique_ptr<flx::Filters::Filter> GetLastingImageData(const CoreElement& element) {
  // Null and the data of other images are returned as they are. Inline samples are pumped through
  // a reader and a writer into a memory filter. The flush has to come before the switch to input,
  // or bytes still buffered in the writer would be missing from what is read back.
  std::unique_ptr<flx::Filters::Filter> data = element.GetImageData();
  if (!data || element.GetType() != CoreElement::e_inline_image) return data;
  auto copy = std::make_unique<flx::Filters::MemoryFilter>(0, false);
  flx::Filters::FilterReader reader(*data);
  flx::Filters::FilterWriter writer(*copy);
  writer.WriteFilter(reader);
  writer.Flush();
  copy->SetAsInputFilter();
  return copy;
}

// A view: it holds a plain pointer to the source and doesn't own it. The element is asked for
// again on each call, so no core pointer is kept between calls.
class ElementImpl final : public Holder<PDF::Element, ElementSource*, Kind::e_view> {
  // Runs a member function or lambda on the source's element. The arguments pass through Use
  // first, which turns wrappers into core values.
  template <class F, class... Args>
  auto Do(F function, const Args&... args) {
    // With decltype(auto), a reference that the getter returns stays a reference here instead of
    // being copied.
    return Call([&](ElementSource& source) -> decltype(auto) {
      return Invoke(function, source.GetElement(), Use(args)...);
    });
  }
  // For what comes out of the element's object.
  template <class F>
  auto GetFrom(F getter) {
    // The element is fetched before the given object is asked for, so a failing check of the
    // source ends the call before anything is wrapped.
    return Call([&](ElementSource& source) {
      CoreElement& element = source.GetElement();
      return WrapFrom(source.GetGivenObject(), [&] { return Invoke(getter, element); });
    });
  }

public:
  using Holder::Holder;

  PDF::ElementType GetType() override { return Do(&CoreElement::GetType); }
  Ref<PDF::GState> GetGState() override {
    // This shared_ptr has an empty owner and only stores the address. Releasing it, or the last
    // copy of it, doesn't delete the source.
    return Call([](ElementSource& source) {
      // Its Lifetime is that of the source, so this needs no share.
      return MakeGState(std::shared_ptr<GStateSource>(std::shared_ptr<void>(), &source));
    });
  }
  Ref<Common::Matrix2D> GetCTM() override { return Do(&CoreElement::GetCTM); }
  // The rectangle is written only when there is a box. On false it keeps the numbers it had, so
  // callers must look at the result first.
  bool GetBBox(const Ref<PDF::Rect>& out_bbox) override {
    return Do([&](const CoreElement& element) {
      core::Rect box;
      const bool has_box = element.GetBBox(box);
      if (has_box) out_bbox->Set(box.x1, box.y1, box.x2, box.y2);
      return has_box;
    });
  }
  bool IsClippingPath() override { return Do(&CoreElement::IsClippingPath); }
  bool IsStroked() override { return Do(&CoreElement::IsStroked); }
  bool IsFilled() override { return Do(&CoreElement::IsFilled); }
  bool IsWindingFill() override { return Do(&CoreElement::IsWindingFill); }
  bool IsClipWindingFill() override { return Do(&CoreElement::IsClipWindingFill); }
  bool IsOCVisible() override { return Do(&CoreElement::IsOCVisible); }
  std::int32_t GetStructMCID() override { return Do(&CoreElement::GetStructMCID); }

  Ref<PDF::PathData> GetPathData() override {
    return Do([](const CoreElement& element) {
      const core::PathView path = element.GetPath();
      return PDF::PathData::New(true, path.types, path.points);
    });
  }
  void SetPathClip(bool clip) override { Do(&CoreElement::SetPathClip, clip); }
  void SetPathStroke(bool stroke) override { Do(&CoreElement::SetPathStroke, stroke); }
  void SetPathFill(bool fill) override { Do(&CoreElement::SetPathFill, fill); }
  void SetWindingFill(bool winding) override { Do(&CoreElement::SetWindingFill, winding); }
  void SetClipWindingFill(bool winding) override { Do(&CoreElement::SetClipWindingFill, winding); }
  // Points and operators are set by two separate calls. They describe one path together, so both
  // must come from the same PathData.
  void SetPathData(const Ref<PDF::PathData>& data) override {
    Do([&](CoreElement& element) {
      element.SetPathPoints(data->GetPoints());
      element.SetPathTypes(data->GetOperators());
    });
  }

  Ref<SDF::Obj> GetXObject() override { return GetFrom(&CoreElement::GetXObject); }
  Ref<Filters::IFilter> GetImageData() override { return GetFrom(GetLastingImageData); }
  // The core's size is narrowed to the signed 32 bits of the interface, as in GetTextDataSize.
  std::int32_t GetImageDataSize() override {
    return Do(
        [](const CoreElement& element) { return static_cast<std::int32_t>(element.GetImageDataSize()); });
  }
  Ref<PDF::ColorSpace> GetImageColorSpace() override { return GetFrom(&CoreElement::GetImageColorSpace); }
  std::int32_t GetImageWidth() override { return Do(&CoreElement::GetImageWidth); }
  std::int32_t GetImageHeight() override { return Do(&CoreElement::GetImageHeight); }
  Ref<SDF::Obj> GetDecodeArray() override { return GetFrom(&CoreElement::GetDecodeArray); }
  std::int32_t GetBitsPerComponent() override { return Do(&CoreElement::GetBitsPerComponent); }
  std::int32_t GetComponentNum() override { return Do(&CoreElement::GetComponentNum); }
  bool IsImageMask() override { return Do(&CoreElement::IsImageMask); }
  bool IsImageInterpolate() override { return Do(&CoreElement::IsImageInterpolate); }
  Ref<SDF::Obj> GetMask() override { return GetFrom(&CoreElement::GetMask); }
  // The cast carries the number over unchanged, so both enums must give the same intent the same
  // value.
  PDF::RenderingIntent GetImageRenderingIntent() override {
    return Do([](const CoreElement& element) {
      return static_cast<PDF::RenderingIntent>(element.GetImageRenderingIntent());
    });
  }

  String GetTextString() override {
    return Do([](const CoreElement& element) { return WrapPageText(element.GetTextString().Units()); });
  }
  std::vector<std::uint8_t> GetTextData() override { return Do(&CoreElement::GetTextBytes); }
  std::int32_t GetTextDataSize() override {
    return Do(
        [](const CoreElement& element) { return static_cast<std::int32_t>(element.GetTextDataSize()); });
  }
  Ref<Common::Matrix2D> GetTextMatrix() override { return Do(&CoreElement::GetTextMatrix); }
  // Copies all the records at once, in order, and starts the new iterator at the first. The list
  // is made with the source, which ties it to the element it was read from.
  Ref<PDF::CharIterator> GetCharIterator() override {
    return Call([](ElementSource& source) {
      std::vector<core::CharData> items;
      for (core::CharIterator position = source.GetElement().GetCharIterator(); position.HasNext();
           ++position) {
        items.push_back(*position);
        // The text goes with the element.
        items.back().char_data = nullptr;
      }
      return Make<CharIteratorImpl>(Characters(source, std::move(items)));
    });
  }
  double GetTextLength() override { return Do(&CoreElement::GetTextLength); }
  double GetPosAdjustment() override { return Do(&CoreElement::GetPosAdjustment); }
  bool HasTextMatrix() override { return Do(&CoreElement::HasTextMatrix); }
  // Both offsets start at 0, so that is what the app gets if the core leaves them alone.
  void GetNewTextLineOffset(const Ref<Common::DoubleRef>& out_dx,
                            const Ref<Common::DoubleRef>& out_dy) override {
    Do([&](const CoreElement& element) {
      double dx = 0, dy = 0;
      element.GetNewTextLineOffset(dx, dy);
      out_dx->SetValue(dx);
      out_dy->SetValue(dy);
    });
  }
  // The size may be smaller than the span, and then only the front is used: of 5 bytes with size
  // 3, the first three are set.
  void SetTextData(std::span<const std::uint8_t> text_data, std::int32_t text_data_size) override {
    Do([&](CoreElement& element) {
      // The sign is tested before the cast, which would turn a negative size into a huge unsigned
      // one. For 5 bytes, both -1 and 6 are refused, and the element keeps its text.
      if (text_data_size < 0 || static_cast<std::size_t>(text_data_size) > text_data.size())
        throw Exception(E_INVALIDARG, "The text has fewer bytes");
      element.SetTextData(text_data.first(text_data_size));
    });
  }
  // The core's SetTextMatrix is overloaded, so its bare member pointer would be ambiguous in Do.
  // The lambda picks the overload by its arguments.
  void SetTextMatrix(const Ref<Common::Matrix2D>& matrix) override {
    Do([&](CoreElement& element) { element.SetTextMatrix(Use(matrix)); });
  }
  void SetTextMatrix(double a, double b, double c, double d, double h, double v) override {
    Do([&](CoreElement& element) { element.SetTextMatrix(a, b, c, d, h, v); });
  }
  void SetPosAdjustment(double adjustment) override { Do(&CoreElement::SetPosAdjustment, adjustment); }
  void UpdateTextMetrics() override { Do(&CoreElement::UpdateTextLength); }
  void SetNewTextLineOffset(double dx, double dy) override { Do(&CoreElement::SetNewTextLineOffset, dx, dy); }

  Ref<PDF::Shading> GetShading() override { return GetFrom(&CoreElement::GetShading); }
  // The marked-content properties and tag don't come out of the element's image, form or shading,
  // so these two use Do rather than GetFrom.
  Ref<SDF::Obj> GetMCPropertyDict() override { return Do(&CoreElement::GetMCPropertyDict); }
  Ref<SDF::Obj> GetMCTag() override { return Do(&CoreElement::GetMCTag); }
};
Registration element_registration("folivex.PDF.Element");

}  // namespace

// Wraps the address of the source, not the element it shows at the moment. The source has to have
// an element by the time a method is called.
Ref<PDF::Element> MakeElement(ElementSource& source) { return Make<ElementImpl>(&source); }
// Goes through GetElement, so code that takes an element from the app gets the same checks as the
// element's own methods, and may get their exceptions.
CoreElement& Use(const Ref<PDF::Element>& element) { return ElementImpl::Of(*element)->GetElement(); }
// Returns a copy, which the caller can point into without depending on the wrapper.
core::CharData Use(const Ref<PDF::CharData>& character) { return CharDataImpl::Of(*character); }

}  // namespace folivex::Internal
