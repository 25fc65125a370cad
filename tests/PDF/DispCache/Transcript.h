/*
 * Turns what a reader gives for a page into lines of text, so that two runs can be compared as
 * strings. Make starts the reader and lets ContentWalk drive it; the walk hands elements to
 * AddElement and errors to AddError. AddElement opens a line and the methods it calls append to
 * that last line, so they need one to be there already. Single numbers, flags and pointers end up
 * in the last AddOne.
 */
#pragma once
#include <charconv>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "Filters/FilterReader.h"
#include "PDF/Content/ContentWalk.h"
#include "PDF/Content/State/GStateChanges.h"
#include "PDF/Content/State/SoftMask.h"
#include "PDF/Pages/Page.h"
#include "SDF/Obj.h"

namespace flx::PDF {

// All that a reader tells of a page, with every container entered: a line for each element, error and end of
// a level. Objects of the document stand there by their address.
class Transcript {
public:
  using Lines = std::vector<std::string>;

  // An exception that gets out of Begin or the walk becomes the last line, and the lines gathered
  // before it are still returned.
  static Lines Make(IPDFElementReader& reader, const Page& page, OCG::Context* context = nullptr,
                    std::size_t max_elements = 100'000) {
    Transcript transcript(reader);
    const auto on_error = [&](const Common::Exception& error) { transcript.AddError(error); };
    try {
      reader.Begin(page, context);
      ContentWalk(reader, max_elements, on_error, [&](const Element* element) {
        transcript.AddElement(element);
      }).ReadLevel();
    } catch (const Common::Exception& error) {
      on_error(error);
    }
    return std::move(transcript.m_lines);
  }

private:
  explicit Transcript(IPDFElementReader& reader) : m_reader(reader) {}

  void AddError(const Common::Exception& error) { m_lines.push_back("error " + error.ToString()); }

  // A null element ends a level and gives the bare line "end". If a getter throws halfway, the
  // values written so far stay in the element's line and the error follows on a line of its own.
  void AddElement(const Element* element) {
    m_lines.emplace_back(element ? "element " : "end");
    if (!element) return;
    try {
      Add(element->GetType(), element->GetCTM(), element->IsOCVisible(), element->GetStructMCID(),
          element->GetContainerObj(), element->GetXObject());
      AddValue(element->GetMCTag());
      AddValue(element->GetMCPropertyDict());
      AddState(*element->GetGState());
      AddChanges();
      AddShape(*element);
    } catch (const Common::Exception& error) {
      AddError(error);
    }
  }

  // Writes as many components as the color itself counts, and 0 for a font or soft mask that is
  // not set.
  void AddState(const GState& state) {
    for (const GState::Side side : {GState::e_fill, GState::e_stroke}) {
      const ColorSpace& space = state.GetColorSpace(side);
      const PatternColor& pattern = state.GetPattern(side);
      Add(space.GetType(), pattern.GetSDFObj(), pattern.GetContainerLevel());
      for (int i = 0; i < state.GetColor(side).Count(); ++i) Add(state.GetColor(side)[i]);
    }
    Add(state.GetTransform(), state.GetFlatness(), state.GetLineCap(), state.GetLineJoin(),
        state.GetLineWidth(), state.GetMiterLimit(), state.GetDashes(), state.GetPhase(),
        state.GetRenderingIntent());
    Add(state.GetCharSpacing(), state.GetWordSpacing(), state.GetHorizontalScale(), state.GetLeading(),
        state.GetFont() ? state.GetFont().GetSDFObj() : nullptr, state.GetFontSize(),
        state.GetTextRenderMode(), state.GetTextRise());
    Add(state.GetBlendMode(), state.GetFillOpacity(), state.GetStrokeOpacity(), state.GetFillOverprint(),
        state.GetSoftMask() ? state.GetSoftMask()->GetSDFObj() : nullptr, state.GetSoftMaskTransform());
  }

  void AddChanges() {
    m_lines.back() += "changes ";
    for (auto change = m_reader.ChangesBegin(); change != m_reader.ChangesEnd(); ++change) Add(*change);
    // With 3, 6 or 9 lines so far the list is not cleared here, so the reader goes on with old
    // changes still in it.
    if (m_lines.size() % 3 != 0) m_reader.ClearChangeList();
  }

  void AddShape(const Element& element) {
    m_lines.back() += "shape ";
    if (element.GetType() == Element::e_path) {
      Add(element.GetPath().types, element.GetPath().points, element.IsFilled(), element.IsStroked(),
          element.IsClippingPath(), element.IsWindingFill(), element.IsClipWindingFill());
    } else if (element.GetType() == Element::e_text) {
      Add(element.GetTextBytes(), element.GetTextMatrix(), element.HasTextMatrix(),
          element.GetPosAdjustment());
      for (CharIterator glyph = element.GetCharIterator(); glyph.HasNext(); ++glyph) Add(glyph->x, glyph->y);
    } else if (element.GetType() == Element::e_inline_image) {
      // The sample bytes go in raw, so a line can hold any byte, zeros and line breaks included.
      std::vector<std::uint8_t> samples;
      Filters::FilterReader(*element.GetImageData()).ReadAll(samples);
      m_lines.back().append(samples.begin(), samples.end());
      AddValue(element.GetDecodeArray());
      Add(element.GetImageWidth(), element.GetImageHeight(), element.GetBitsPerComponent(),
          element.GetComponentNum(), element.IsImageMask(), element.IsImageInterpolate(),
          element.GetImageRenderingIntent(), element.GetImageColorSpace().GetType());
    }
  }

  // For what may have been an operand.
  void AddValue(const SDF::Obj* obj) {
    // Null is written as 0 and an object of a document as its address. An object without a
    // document is written out by type, size and content instead, down through arrays and
    // dictionaries, so equal operands at different addresses give equal text.
    if (!obj || obj->GetDoc()) return Add(obj);
    Add(obj->GetType(), obj->Size());
    if (obj->IsNumber()) Add(obj->GetNumber());
    if (obj->IsName()) m_lines.back() += obj->GetName();
    if (obj->IsString()) Add(std::span(obj->GetBuffer(), obj->Size()));
    for (std::size_t i = 0; obj->IsArray() && i < obj->Size(); ++i) AddValue(obj->GetAt(i));
    if (!obj->IsDict()) return;
    for (auto entry = obj->DictBegin(); entry != obj->DictEnd(); ++entry) {
      AddValue(&entry.Key());
      AddValue(entry.Value());
    }
  }

  template <class... Values>
  void Add(const Values&... values) {
    (AddOne(values), ...);
  }
  void AddOne(const Common::Matrix2D& m) { Add(m.m_a, m.m_b, m.m_c, m.m_d, m.m_h, m.m_v); }
  // More specialized than the overload for single values, so spans come here. The items follow one
  // another without a count.
  template <class Item>
  void AddOne(std::span<const Item> items) {
    for (const Item& item : items) AddOne(item);
  }
  template <class Value>
  void AddOne(Value value) {
    // Large enough for each branch: the shortest text that reads back as the same double takes at
    // most 24 characters, a 64-bit integer 20 and a pointer 16 hex digits. Doubles that differ in
    // the last bit still give different text. Flags and enums are written as integers, true as 1.
    char text[32];
    char* end;
    if constexpr (std::is_floating_point_v<Value>)
      end = std::to_chars(text, std::end(text), value).ptr;
    else if constexpr (std::is_pointer_v<Value>)
      end = std::to_chars(text, std::end(text), reinterpret_cast<std::uintptr_t>(value), 16).ptr;
    else
      end = std::to_chars(text, std::end(text), static_cast<std::int64_t>(value)).ptr;
    m_lines.back().append(text, end) += ' ';
  }

  IPDFElementReader& m_reader;
  Lines m_lines;
};

}  // namespace flx::PDF
