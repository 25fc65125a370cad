/*
 * Gives callers a light handle to a FontImpl, which does the actual work. A Font made from a
 * dictionary shares the resource attached to it, and one made from a FontImpl takes that over.
 * Most operations go through FLX_IMPL, which throws for an empty Font and names the operation that
 * was called; GetSDFObj and the iterator's increment accept an empty one. The code iterator walks
 * a font's codes by asking the FontImpl for the next one each time.
 */
#include "PDF/Font/Font.h"

#include "Common/Exception.h"
#include "PDF/Font/FontImpl.h"
#include "SDF/Obj.h"

namespace flx::PDF {

namespace {

// The line and signature come in as arguments because taken here they would describe this helper
// and not the operation that failed.
FontImpl& RequireImpl(FontImpl* impl, int line, const char* signature) {
  if (!impl) [[unlikely]]
    Common::ThrowFailedCheck<Common::Exception>("mp_impl", line, __FILE__, signature, "Bad font");
  return *impl;
}

}  // namespace

// A macro, so that the failure names the operation.
#define FLX_IMPL RequireImpl(GetImpl(), __LINE__, __PRETTY_FUNCTION__)

// A null dictionary, or one for which no resource results, leaves the Font empty rather than
// throwing. Callers find out from the handle, or from the exception of the first operation that
// needs a FontImpl.
Font::Font(SDF::Obj* font_dict) {
  if (!font_dict) return;
  // Returns the base type, since the resource pointer deals with any kind of shared resource, not
  // just fonts.
  const auto create = [](SDF::Obj& dict) -> std::unique_ptr<SDF::SharedResource> {
    return FontImpl::Create(&dict);
  };
  SharedResourcePtr resource(*font_dict, create);
  if (!resource) return;
  // The same dictionary may already serve as a function or a shading.
  const FontImpl* const v = dynamic_cast<const FontImpl*>(resource.Get());
  // Has to come before the assignment: GetImpl casts without a check, so a resource of another
  // kind must never get into a Font.
  FLX_CHECK(v, "Bad font");
  SharedResourcePtr::operator=(std::move(resource));
}

// Takes ownership of the FontImpl, with no dictionary lookup. CreateStandardType1Font uses this
// for the font it has just made.
Font::Font(std::unique_ptr<FontImpl> impl) : SharedResourcePtr(std::move(impl)) {}

Font Font::CreateStandardType1Font(SDF::SDFDoc& doc, StandardType1Font type, bool embed) {
  return Font(FontImpl::Create(doc, type, embed));
}

// A static cast is enough, because the constructors here store nothing but a FontImpl. It gives
// null for an empty Font.
FontImpl* Font::GetImpl() const { return static_cast<FontImpl*>(Get()); }
// Null for an empty Font, so this can be asked without knowing whether there is a font.
SDF::Obj* Font::GetSDFObj() const { return Get() ? Get()->GetSDFObj() : nullptr; }

std::uint64_t Font::GetSerial() const { return FLX_IMPL.GetSerial(); }
Font::Type Font::GetType() const { return FLX_IMPL.GetType(); }
bool Font::IsSimple() const { return FLX_IMPL.IsSimple(); }
SDF::Obj* Font::GetDescriptor() const { return FLX_IMPL.GetDescriptor(); }
void Font::ReadFontDescriptor() { FLX_IMPL.ReadFontDescriptor(); }
const char* Font::GetName() const { return FLX_IMPL.GetName(); }
const char* Font::GetFamilyName() const { return FLX_IMPL.GetFamilyName(); }
Font::StandardType1Font Font::GetStandardType1FontType() const { return FLX_IMPL.GetStandardType1FontType(); }
bool Font::IsFixedWidth() const { return FLX_IMPL.IsFixedWidth(); }
bool Font::IsSerif() const { return FLX_IMPL.IsSerif(); }
bool Font::IsSymbolic() const { return FLX_IMPL.IsSymbolic(); }
bool Font::IsItalic() const { return FLX_IMPL.IsItalic(); }
bool Font::IsAllCap() const { return FLX_IMPL.IsAllCap(); }
bool Font::IsForceBold() const { return FLX_IMPL.IsForceBold(); }
bool Font::IsSubsetted() const { return FLX_IMPL.IsSubsetted(); }

double Font::GetWidth(std::uint32_t code) const { return FLX_IMPL.GetWidth(code); }
double Font::GetMaxWidth() const { return FLX_IMPL.GetMaxWidth(); }
double Font::GetMissingWidth() const { return FLX_IMPL.GetMissingWidth(); }
double Font::GetAscent() const { return FLX_IMPL.GetAscent(); }
double Font::GetDescent() const { return FLX_IMPL.GetDescent(); }
// The reference is handed on from the FontImpl. Don't rely on it once the last Font that shares
// this FontImpl is gone; the same goes for GetEncoding.
const Rect& Font::GetBBox() const { return FLX_IMPL.GetBBox(); }

bool Font::MapToUnicode(std::uint32_t code, char16_t* text, int capacity, int& count,
                        bool use_to_unicode) const {
  return FLX_IMPL.MapToUnicode(code, text, capacity, count, use_to_unicode);
}

const std::array<const char*, 256>& Font::GetEncoding() const { return FLX_IMPL.GetEncoding(); }
std::uint16_t Font::GetUnitsPerEm() const { return FLX_IMPL.GetUnitsPerEm(); }

bool Font::GetGlyphPath(std::uint32_t code, GlyphOutline& outline, bool conics_to_cubics,
                        const Common::Matrix2D* transform, bool code_is_glyph_index,
                        std::uint32_t* out_glyph_index) const {
  // Comes first, so that an empty Font throws before the caller's outline and index are touched.
  const FontImpl& impl = FLX_IMPL;
  // The outline may be reused from glyph to glyph, and must not keep contours of the one before.
  outline.Clear();
  // Preset, so that the caller reads 0 and no stale value if the FontImpl doesn't store an index.
  if (out_glyph_index) *out_glyph_index = 0;
  const bool found = impl.GetGlyphPath(code, outline, conics_to_cubics, code_is_glyph_index, out_glyph_index);
  // Applied whether or not the glyph was found, so whatever outline the FontImpl left is in the
  // caller's coordinates in both cases.
  if (transform) outline.Transform(*transform);
  return found;
}

// Hands the outline to the FontImpl as the caller passed it; the overload that takes a code clears
// it first. The transform then applies to the whole outline.
bool Font::GetGlyphPath(const char* glyph_name, GlyphOutline& outline, bool conics_to_cubics,
                        const Common::Matrix2D* transform) const {
  const bool found = FLX_IMPL.GetGlyphPath(glyph_name, outline, conics_to_cubics);
  if (transform) outline.Transform(*transform);
  return found;
}

bool Font::IsVisible(std::uint32_t code) const { return FLX_IMPL.IsVisible(code); }

SDF::Obj* Font::GetType3GlyphStream(std::uint32_t code) const { return FLX_IMPL.GetType3GlyphStream(code); }
Common::Matrix2D Font::GetType3FontMatrix() const { return FLX_IMPL.GetType3FontMatrix(); }

bool Font::IsHorizontalMode() const { return FLX_IMPL.IsHorizontalMode(); }
// Changes the FontImpl and not just this handle, so other Fonts that share it see the new mode as
// well.
void Font::SetHMode(bool horizontal) { FLX_IMPL.SetHMode(horizontal); }

double Font::GetVerticalAdvance(std::uint32_t code, double& origin_x, double& origin_y) const {
  return FLX_IMPL.GetVerticalAdvance(code, origin_x, origin_y);
}

Font Font::GetDescendant() const { return FLX_IMPL.GetDescendant(); }

// Starts from the bytes of a string, and gives both the code found there and its CID. The overload
// below is for a code that has already been read.
int Font::MapToCID(const std::uint8_t* data, int size, std::uint32_t& code, std::uint32_t& cid) const {
  return FLX_IMPL.MapToCID(data, size, code, cid);
}

std::uint32_t Font::MapToCID(std::uint32_t code) const { return FLX_IMPL.MapToCID(code); }

bool Font::IsEmbedded() const { return FLX_IMPL.IsEmbedded(); }
SDF::Obj* Font::GetEmbeddedFont() const { return FLX_IMPL.GetEmbeddedFont(); }
std::uint32_t Font::GetEmbeddedFontBufSize() const { return FLX_IMPL.GetEmbeddedFontBufSize(); }
bool Font::IsCFF() const { return FLX_IMPL.IsCFF(); }

// Starts the search at code 0. If a font has just the codes 32 and 65, this finds 32, the
// increment searches from 33 and finds 65, and the next one, from 66, reaches the end.
FontCharCodeIterator Font::CharCodeBegin() const { return {*this, FLX_IMPL.FindCharCode(0)}; }

FontCharCodeIterator Font::CharCodeEnd() const {
  // Evaluated for its check alone, so that an empty Font throws here just as it does in
  // CharCodeBegin.
  static_cast<void>(FLX_IMPL);
  return {};
}

bool Font::GetGlyphIndex(std::uint32_t code, std::uint32_t& glyph_index) const {
  return FLX_IMPL.GetGlyphIndex(code, glyph_index);
}

double Font::GetBuiltInWidth(std::uint32_t code) const { return FLX_IMPL.GetBuiltInWidth(code); }
void Font::GetCmapInfo(std::uint32_t& count, std::uint32_t& flags) const {
  FLX_IMPL.GetCmapInfo(count, flags);
}
// This and the next two methods take a glyph index, such as GetGlyphIndex gives, and not a
// character code as GetWidth does. Mixing them up would silently measure a different glyph.
double Font::GetGIDHorzAdvance(std::uint32_t glyph_index) const {
  return FLX_IMPL.GetGIDHorzAdvance(glyph_index);
}
double Font::GetGIDVertAdvance(std::uint32_t glyph_index) const {
  return FLX_IMPL.GetGIDVertAdvance(glyph_index);
}
double Font::GetGIDDescender(std::uint32_t glyph_index) const {
  return FLX_IMPL.GetGIDDescender(glyph_index);
}

SDF::Obj* Font::InitSubstFontDescriptor() { return FLX_IMPL.InitSubstFontDescriptor(); }
double Font::GetSubstGlyphWidth(std::uint32_t code) const { return FLX_IMPL.GetSubstGlyphWidth(code); }
// Keep a Font for as long as the lock is held, since the mutex is obtained from its FontImpl. As
// it is recursive, a thread that holds it may lock it again.
std::recursive_mutex& Font::GetFontMutex() const { return FLX_IMPL.GetFontMutex(); }

FontCharCodeIterator& FontCharCodeIterator::operator++() {
  const FontImpl* const impl = m_font.GetImpl();
  // An iterator at the end, or one without a font, stays at the end and doesn't throw. Testing for
  // `s_end` first keeps the search from starting beyond it.
  m_code = impl && m_code != s_end ? impl->FindCharCode(m_code + 1).value_or(s_end) : s_end;
  return *this;
}

}  // namespace flx::PDF
