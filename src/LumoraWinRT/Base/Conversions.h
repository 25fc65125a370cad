#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include <folivex/Runtime/Buffer.h>
#include <folivex/Runtime/String.h>

#include "Common/Geometry/Geometry.h"
#include "Common/Text/UString.h"

// The classes of the core, and those of apps that stand for them.
namespace flx::Common {
class Matrix2D;
}  // namespace flx::Common
namespace flx::Filters {
class Filter;
class FilterReader;
class FilterWriter;
}  // namespace flx::Filters
namespace flx::SDF {
class NameTree;
class NumberTree;
class Obj;
class SDFDoc;
}  // namespace flx::SDF
namespace flx::FDF {
class FDFDoc;
}  // namespace flx::FDF
namespace flx::PDF {
class Action;
class Annot;
class Bookmark;
class ColorPt;
class ColorSpace;
class Date;
class Destination;
class Field;
class FileSpec;
class Font;
class Function;
class Highlights;
class Image;
class PDFDoc;
class Page;
class PageIterator;
class PageLabel;
class PageSet;
class PatternColor;
class Rect;
class Shading;
namespace OCG {
class Config;
class Context;
class Group;
class OCMD;
}  // namespace OCG
}  // namespace flx::PDF

namespace folivex::Common {
class ByteArrayRef;
class Matrix2D;
}  // namespace folivex::Common
namespace folivex::Filters {
class FilterReader;
class FilterWriter;
class IFilter;
}  // namespace folivex::Filters
namespace folivex::SDF {
class NameTree;
class NumberTree;
class Obj;
class SDFDoc;
}  // namespace folivex::SDF
namespace folivex::FDF {
class FDFDoc;
}  // namespace folivex::FDF
namespace folivex::PDF {
class Action;
class Bookmark;
class ColorPt;
class ColorSpace;
class Date;
class Destination;
class Field;
class FieldIterator;
class FileSpec;
class Font;
class Function;
class Highlights;
class IAnnot;
class Image;
class PDFDoc;
class Page;
class PageIterator;
class PageLabel;
class PageSet;
class PatternColor;
class Point;
class QuadPoint;
class Rect;
class Shading;
namespace OCG {
class Config;
class Context;
class Group;
class OCMD;
}  // namespace OCG
}  // namespace folivex::PDF

namespace folivex::Internal {
namespace core = flx::PDF;

// `Use` gives the core's form of an argument, and `Wrap` the app's form of a result. Both belong into a
// guard. For classes of the kit, `Use` fails for null, and for what was disposed, closed or erased, and
// `Wrap` gives null for what is over nothing. Each pair is defined beside its class.

// Values.
const flx::Common::Matrix2D& Use(const Ref<Common::Matrix2D>& matrix);
Ref<Common::Matrix2D> Wrap(const flx::Common::Matrix2D& matrix);
// The bytes themselves, which the box may share with others.
std::span<std::uint8_t> Use(const Ref<Common::ByteArrayRef>& bytes);
const core::ColorPt& Use(const Ref<PDF::ColorPt>& color);
Ref<PDF::ColorPt> Wrap(const core::ColorPt& color);
const core::Date& Use(const Ref<PDF::Date>& date);
Ref<PDF::Date> Wrap(const core::Date& date);
const core::Highlights& Use(const Ref<PDF::Highlights>& highlights);
const core::PageSet& Use(const Ref<PDF::PageSet>& pages);
Ref<PDF::PageSet> Wrap(const core::PageSet& pages);
const flx::Common::Point& Use(const Ref<PDF::Point>& point);
Ref<PDF::Point> Wrap(const flx::Common::Point& point);
const std::array<flx::Common::Point, 4>& Use(const Ref<PDF::QuadPoint>& points);
Ref<PDF::QuadPoint> Wrap(const std::array<flx::Common::Point, 4>& points);
const core::Rect& Use(const Ref<PDF::Rect>& rect);
Ref<PDF::Rect> Wrap(const core::Rect& rect);

// Documents.
core::PDFDoc& Use(const Ref<PDF::PDFDoc>& doc);
// Owns it.
Ref<PDF::PDFDoc> Wrap(std::unique_ptr<core::PDFDoc> doc);
flx::SDF::SDFDoc& Use(const Ref<SDF::SDFDoc>& doc);
// A view, which may be closed without closing the document.
Ref<SDF::SDFDoc> Wrap(flx::SDF::SDFDoc* doc);
flx::FDF::FDFDoc Use(const Ref<FDF::FDFDoc>& doc);
Ref<FDF::FDFDoc> Wrap(flx::FDF::FDFDoc&& doc);

// Filters. `Take` gives the core's filter to a new owner, and closes the app's object. What `Wrap` makes ends
// with the document that the current call is about.
flx::Filters::Filter& Use(const Ref<Filters::IFilter>& filter);
std::unique_ptr<flx::Filters::Filter> Take(const Ref<Filters::IFilter>& filter);
// The same for a source. Reading from a filter for output would never end.
std::unique_ptr<flx::Filters::Filter> TakeInput(const Ref<Filters::IFilter>& filter);
Ref<Filters::IFilter> Wrap(std::unique_ptr<flx::Filters::Filter> filter);
// Whoever uses these hands the window back, with ConsumeWindow.
flx::Filters::FilterReader& Use(const Ref<Filters::FilterReader>& reader);
flx::Filters::FilterWriter& Use(const Ref<Filters::FilterWriter>& writer);

// Objects in a document.
flx::SDF::Obj* Use(const Ref<SDF::Obj>& obj);
Ref<SDF::Obj> Wrap(const flx::SDF::Obj* obj);
// For arguments that may be null, which mostly erases something.
inline flx::SDF::Obj* UseOrNull(const Ref<SDF::Obj>& obj) { return obj ? Use(obj) : nullptr; }
const flx::SDF::NameTree& Use(const Ref<SDF::NameTree>& tree);
Ref<SDF::NameTree> Wrap(const flx::SDF::NameTree& tree);
const flx::SDF::NumberTree& Use(const Ref<SDF::NumberTree>& tree);
Ref<SDF::NumberTree> Wrap(const flx::SDF::NumberTree& tree);
const core::Action& Use(const Ref<PDF::Action>& action);
Ref<PDF::Action> Wrap(const core::Action& action);
const core::Annot& Use(const Ref<PDF::IAnnot>& annot);
// An object of the class for its subtype.
Ref<PDF::IAnnot> Wrap(const core::Annot& annot);
const core::Bookmark& Use(const Ref<PDF::Bookmark>& bookmark);
Ref<PDF::Bookmark> Wrap(const core::Bookmark& bookmark);
const core::Destination& Use(const Ref<PDF::Destination>& destination);
Ref<PDF::Destination> Wrap(const core::Destination& destination);
const core::Field& Use(const Ref<PDF::Field>& field);
Ref<PDF::Field> Wrap(const core::Field& field);
Ref<PDF::FieldIterator> MakeFieldIterator(const core::PDFDoc& doc);
const core::FileSpec& Use(const Ref<PDF::FileSpec>& file);
Ref<PDF::FileSpec> Wrap(const core::FileSpec& file);
const core::Page& Use(const Ref<PDF::Page>& page);
Ref<PDF::Page> Wrap(const core::Page& page);
// The core's iterators don't survive changes of the page tree, so each call makes a new one.
core::PageIterator Use(const Ref<PDF::PageIterator>& position);
Ref<PDF::PageIterator> MakePageIterator(core::PDFDoc& doc, std::uint32_t page_number);
const core::PageLabel& Use(const Ref<PDF::PageLabel>& label);
Ref<PDF::PageLabel> Wrap(const core::PageLabel& label);
const core::OCG::Config& Use(const Ref<PDF::OCG::Config>& config);
Ref<PDF::OCG::Config> Wrap(const core::OCG::Config& config);
core::OCG::Context& Use(const Ref<PDF::OCG::Context>& context);
const core::OCG::Group& Use(const Ref<PDF::OCG::Group>& group);
Ref<PDF::OCG::Group> Wrap(const core::OCG::Group& group);
const core::OCG::OCMD& Use(const Ref<PDF::OCG::OCMD>& membership);
Ref<PDF::OCG::OCMD> Wrap(const core::OCG::OCMD& membership);

// Resources.
const core::ColorSpace& Use(const Ref<PDF::ColorSpace>& space);
Ref<PDF::ColorSpace> Wrap(const core::ColorSpace& space);
const core::Font& Use(const Ref<PDF::Font>& font);
Ref<PDF::Font> Wrap(const core::Font& font);
const core::Function& Use(const Ref<PDF::Function>& function);
Ref<PDF::Function> Wrap(const core::Function& function);
const core::Image& Use(const Ref<PDF::Image>& image);
Ref<PDF::Image> Wrap(const core::Image& image);
const core::PatternColor& Use(const Ref<PDF::PatternColor>& pattern);
Ref<PDF::PatternColor> Wrap(const core::PatternColor& pattern);
const core::Shading& Use(const Ref<PDF::Shading>& shading);
Ref<PDF::Shading> Wrap(const core::Shading& shading);

// Texts end at the first zero character. Where the core needs bytes, ask for one of the next two instead.
flx::UString Use(const String& text);
String Wrap(const flx::UString& text);
// The bytes are UTF-8; what isn't becomes U+FFFD.
String Wrap(const std::string& text);
String Wrap(const char* text);
inline String Wrap(const String& text) { return text; }
// Fonts may give zeros in the middle of a page's text. Only they are left out.
String WrapPageText(std::u16string_view text);
// For keys, names of options and headers: what isn't ASCII becomes "\U" and four digits.
std::string ToAscii(const String& text);
// For names and strings in a document. Fails for half a surrogate pair.
std::string ToUtf8(const String& text);
// The same for addresses, which have "%" and two digits for each byte that isn't ASCII.
std::string ToUri(const String& text);

inline std::span<const std::uint8_t> Use(const Ref<Buffer>& bytes) { return bytes->GetBytes(); }

// An enumerator on its way to the other side's enumeration, which has the same numbers.
template <class Enum>
struct EnumValue {
  template <class Other>
  requires std::is_enum_v<Other>
  constexpr operator Other() const {  // NOLINT(google-explicit-constructor)
    return static_cast<Other>(value);
  }
  Enum value;
};
template <class Enum>
requires std::is_enum_v<Enum>
constexpr EnumValue<Enum> Use(Enum value) { return {value}; }
template <class Enum>
requires std::is_enum_v<Enum>
constexpr EnumValue<Enum> Wrap(Enum value) { return {value}; }

template <class Number>
requires std::is_arithmetic_v<Number>
constexpr Number Use(Number value) { return value; }
template <class Number>
requires std::is_arithmetic_v<Number>
constexpr Number Wrap(Number value) { return value; }
template <class T>
Ref<T> Wrap(Ref<T> object) {
  return object;
}

// Lists of numbers pass, all others are converted one by one.
template <class T>
auto Use(std::span<const T> list) {
  if constexpr (std::is_arithmetic_v<T>) {
    return list;
  } else {
    std::vector<std::decay_t<decltype(Use(std::declval<const T&>()))>> converted;
    converted.reserve(list.size());
    for (const T& item : list) converted.push_back(Use(item));
    return converted;
  }
}
template <class T>
auto Use(const std::vector<T>& list) {
  return Use(std::span<const T>(list));
}
template <class T>
auto Wrap(std::vector<T> list) {
  if constexpr (std::is_arithmetic_v<T>) {
    return list;
  } else {
    std::vector<decltype(Wrap(std::declval<const T&>()))> converted;
    converted.reserve(list.size());
    for (const T& item : list) converted.push_back(Wrap(item));
    return converted;
  }
}
template <class T>
auto Wrap(std::span<const T> list) {
  return Wrap(std::vector<T>(list.begin(), list.end()));
}

}  // namespace folivex::Internal
