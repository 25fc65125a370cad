/*
 * Turns text styles into fonts, and text in such a font into placed glyphs. GetFont reduces a
 * style to a key, and for a new key asks the font providers in turn for a face, which fonts of the
 * same request share in a group. ShapeText cuts text into pieces that one face can show, shapes
 * them with HarfBuzz or glyph by glyph, and converts the result to layout units, 40 to a point.
 * Each font remembers its short texts, while the memory for them is counted over all fonts
 * together.
 */
#include "Layout/Fonts/LayoutFonts.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include <freetype/freetype.h>
#include <freetype/ftadvanc.h>
#include <freetype/tttables.h>

#include "Common/Text/StringSlice.h"
#include "Common/Text/Uni.h"
#include "FontSupport/Bidi.h"
#include "FontSupport/FontCommon.h"
#include "FontSupport/FontFamilies.h"
#include "FontSupport/FontFinders.h"
#include "FontSupport/FontRequest.h"
#include "FontSupport/FreeTypeFace.h"
#include "FontSupport/SystemFonts.h"
#include "Layout/Base/LayoutException.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Fonts/ChunkedFileContainer.h"
#include "Layout/Fonts/EmbeddedFontProvider.h"
#include "Layout/Fonts/PackedFontLibrary.h"
#include "Layout/Fonts/StandardFontProvider.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Style/SimpleTextStyle.h"

namespace flx::Layout {

using FontSupport::EastAsianLanguage;
using FontSupport::FontRequest;
using FT::FreeTypeFace;

namespace {

// All faces have one size, since HarfBuzz would prepare them anew for each. An em is then so many 64ths of a
// pixel.
constexpr std::uint32_t s_face_size = 1000 * 64, s_face_resolution = 72;
// A glyph half an em wide comes out of the shaper with an advance of 32000.
constexpr double s_shaped_units_per_em = s_face_size;

// Null for a font without this table, so callers have to test the result. The table belongs to the
// face.
const TT_OS2* FindOS2Table(const FreeTypeFace& face) {
  return static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face.Get(), FT_SFNT_OS2));
}

// Fonts that can't be scaled have 0 here; the 1 keeps the divisions by this number valid.
double GetUnitsPerEm(const FreeTypeFace& face) { return std::max<int>(face.Get()->units_per_EM, 1); }

// HarfBuzz reads no other fonts, and takes the codes of symbol fonts for Unicode.
bool CanBeShaped(const FreeTypeFace& face) {
  return FT_IS_SFNT(face.Get()) && face.Get()->charmap->encoding != FT_ENCODING_MS_SYMBOL;
}

// Returns 0, the index of the missing glyph, when the face lacks the character.
std::uint32_t FindGlyph(const FreeTypeFace& face, char32_t character) {
  if (face.Get()->charmap->encoding == FT_ENCODING_MS_SYMBOL)
    return FontSupport::FindGlyphOrSymbol(face.Get(), character);
  return FT_Get_Char_Index(face.Get(), character);
}

// What a font has instead of a character without anybody noticing; 0 for all others.
char32_t FindLookalike(char32_t character) {
  constexpr char32_t hyphen = 0x2010, non_breaking_hyphen = 0x2011, no_break_space = 0xA0;
  // The shaper hides this one, but would draw a box for a control code.
  constexpr char32_t zero_width_space = 0x200B;
  if (IsIgnorable(character)) return zero_width_space;
  if (character == hyphen || character == non_breaking_hyphen) return '-';
  return character == no_break_space ? ' ' : 0;
}

// Counts a lookalike as good enough. This has to agree with ShapeCharacters, which puts the same
// lookalike in place of the missing character; otherwise a face could be chosen that then shows a
// box.
bool HasCharacter(const FreeTypeFace& face, char32_t character) {
  if (FindGlyph(face, character) != 0) return true;
  const char32_t lookalike = FindLookalike(character);
  return lookalike != 0 && FindGlyph(face, lookalike) != 0;
}

// Such as bullets, arrows and the boxes of forms.
bool LooksAlikeInAllFonts(char32_t character) {
  // A bullet, U+2022, lies within this range, so a line that starts with one doesn't yet cause a
  // message about a replaced font.
  constexpr char32_t first_symbol = 0x2000, last_symbol = 0x2BFF;
  return character <= ' ' || (character >= first_symbol && character <= last_symbol);
}

// A character, and the mark that stands on it or 0.
struct MarkedCharacter {
  // Together they are the key under which a group remembers the face it chose, hence the ordering.
  char32_t character = 0, mark = 0;
  auto operator<=>(const MarkedCharacter&) const = default;
};

bool HasCharacter(const FreeTypeFace& face, MarkedCharacter wanted) {
  if (wanted.mark == 0) return HasCharacter(face, wanted.character);
  if (FindGlyph(face, wanted.mark) != 0) return HasCharacter(face, wanted.character);
  // The face lacks the mark, but may have the two as one character: for an e with U+0301 it is
  // enough that it has the é.
  const char32_t composed = ComposeCharacter(wanted.character, wanted.mark);
  return composed != 0 && FindGlyph(face, composed) != 0;
}

// The character at the start of the text, and how many bytes it takes. A byte that is none counts as U+FFFD.
struct Character {
  char32_t code_point = 0xFFFD;
  std::uint32_t byte_count = 1;
};

// The text must not be empty. At least one byte is taken in any case, so that a loop over the text
// comes to its end even when it is damaged.
Character ReadCharacter(std::string_view text) {
  const auto lead = static_cast<std::uint8_t>(text[0]);
  if (lead < 0x80) return {lead, 1};
  constexpr std::size_t max_length = 4;
  std::string_view rest = text.substr(0, max_length);
  try {
    const std::optional<char32_t> code_point = Uni::TakeUTF8(rest);
    // Surrogates and numbers above U+10FFFF aren't characters, even if their bytes can be decoded.
    const bool is_valid =
        code_point && *code_point <= 0x10FFFF && (*code_point < 0xD800 || *code_point > 0xDFFF);
    if (is_valid)
      return {*code_point, static_cast<std::uint32_t>(std::min(text.size(), max_length) - rest.size())};
  } catch (const Common::Exception&) {
    // Old files hold such text.
  }
  return {};
}

bool IsArabic(char32_t character) { return character >= 0x600 && character <= 0x6FF; }

// Stands for a letter that became one with the letter before.
constexpr char32_t s_joined_letter = 0xFEFF;

// Gives the letters the forms that they have beside their neighbours, as far as the face has them.
void JoinLetters(const FreeTypeFace& face, std::u32string& text) {
  // The text keeps its length: where two letters become one, the second place gets
  // s_joined_letter. So characters and glyphs can still be matched one by one afterwards.
  std::u32string joined = text;
  FontSupport::JoinArabicLetters(joined);
  for (std::size_t i = 0; i < text.size(); ++i) {
    // A pair changes as a whole or not at all. If the face lacks the joined form, both letters
    // stay as they were, and the second is skipped so that its place isn't overwritten with the
    // placeholder.
    const bool is_pair = i + 1 < text.size() && joined[i + 1] == s_joined_letter;
    if (FindGlyph(face, joined[i]) != 0) {
      text[i] = joined[i];
      if (is_pair) text[i + 1] = s_joined_letter;
    }
    if (is_pair) ++i;
  }
}

// As further characters of the glyph before.
void MarkJoinedLetters(std::u32string_view text, std::vector<ShapedGlyph>& glyphs) {
  for (ShapedGlyph& glyph : glyphs) {
    // A glyph with neither index nor bytes stands for one more character of the glyph before it,
    // as in a ligature.
    const bool is_further_character = glyph.glyph_index == 0 && glyph.byte_count == 0;
    // A glyph with an index but no bytes is an additional one for the same character, such as a
    // separate accent, and uses up no letter of the text.
    if (text.empty() || (!is_further_character && glyph.byte_count == 0)) continue;
    // Clearing both gives the glyph the form of a further character, which PlaceGlyphs then counts
    // to the glyph before.
    if (text[0] == s_joined_letter) glyph.glyph_index = glyph.byte_count = 0;
    text.remove_prefix(1);
  }
}

// The lower 32 bits hold the features to turn on, the upper 32 those to turn off. A feature in
// neither half is left to the shaper.
std::uint64_t ChooseFeatures(const SimpleTextStyle& style, bool is_box_font, bool is_compatible) {
  std::uint64_t features = 0;
  const auto choose = [&](std::uint64_t feature, bool on) {
    // The opposite bit has to go first, or a feature turned off for compatibility would be both on
    // and off once the style asks for it.
    features &= ~(feature << 32);
    features |= on ? feature : feature << 32;
  };
  if (is_compatible) {
    // For fonts that aren't box fonts, the choices below replace these bits except for e_calt. For
    // box fonts just the kerning is chosen anew, and the others stay off.
    features = std::uint64_t{TextShaper::e_liga | TextShaper::e_dlig | TextShaper::e_hlig |
                             TextShaper::e_kern | TextShaper::e_calt | TextShaper::e_clig}
               << 32;
  }
  if (!is_box_font) {
    choose(TextShaper::e_liga, style.GetStandardLigatures());
    choose(TextShaper::e_hlig, style.GetHistoricalLigatures());
    choose(TextShaper::e_clig, style.GetContextualLigatures());
    choose(TextShaper::e_dlig, style.GetDiscretionaryLigatures());
    choose(TextShaper::e_smcp, style.GetSmallCaps());
  }
  choose(TextShaper::e_kern, style.GetKerning());
  return features;
}

// How far superscripts and subscripts move, with y growing downwards. The result counts as layout units
// though it is one in 64ths of a point: documents are laid out with this distance.
Point FindScriptShift(const SimpleTextStyle& style, const FreeTypeFace& face) {
  const TT_OS2* const os2 = FindOS2Table(face);
  if (!os2 || (!style.GetSuperScript() && !style.GetSubScript())) return {};
  const double em = GetUnitsPerEm(face), size = 64 * style.GetPointSize() / em;
  const auto shift = [&](double offset, double script_size) {
    // With 1000 units per em, 10 points, an offset of 500 and a script size of 600 this is 500 *
    // 0.6 * 0.6 * 0.64 = 115.2, so 115.
    return CutLength(Common::Round(offset * (script_size / em) * (script_size / em) * size));
  };
  // The font gives this offset upwards, so it turns negative here. That of subscripts already
  // points down. A style that has both counts as superscript.
  if (style.GetSuperScript()) {
    return {shift(-os2->ySuperscriptXOffset, os2->ySuperscriptXSize),
            shift(-os2->ySuperscriptYOffset, os2->ySuperscriptYSize)};
  }
  return {shift(os2->ySubscriptXOffset, os2->ySubscriptXSize),
          shift(os2->ySubscriptYOffset, os2->ySubscriptYSize)};
}

Point FindTextPositionShift(const SimpleTextStyle& style, const FreeTypeFace& face) {
  // A positive rise lifts the text, which means a smaller y.
  return FindScriptShift(style, face) - Point{0, style.GetRise()};
}

// The face stands in for the family when it has another name.
std::optional<FontSupport::LineHeights> FindOwnHeights(std::string_view family, const FreeTypeFace& face) {
  const char* const face_family = face.Get()->family_name;
  if (face_family && StringSlice::EqualsNoCase(face_family, family)) return std::nullopt;
  return FontSupport::FindLineHeights(family);
}

// Small capitals leave the line as high as it is.
LineMetrics MeasureLine(std::string_view family, SimpleTextStyle style, const FreeTypeFace& face) {
  // Layout units for one unit of the font. At 10 points and 2048 units per em it is 400 / 2048, so
  // an ascender of 1854 becomes 362.
  const double height =
      ActualPointSize(style.SetSmallCaps(false), face).second / 64.0 * 40 / GetUnitsPerEm(face);
  const auto to_units = [&](double length) { return CutLength(Common::Round(length * height)); };
  const FT_FaceRec& measures = *face.Get();
  LineMetrics metrics;
  metrics.face_ascent = to_units(measures.ascender);
  // FreeType gives the descender as a negative number, while the metrics hold the distance below
  // the baseline.
  metrics.face_descent = to_units(-measures.descender);
  // What the recommended line distance has beyond ascender and descender: 2355 - 1854 - 434 leaves
  // 67 font units.
  metrics.face_line_gap = to_units(measures.height - measures.ascender + measures.descender);
  if (const auto heights = FindOwnHeights(family, face)) {
    // These heights are fractions of an em, and to_units expects font units.
    metrics.ascent = to_units(heights->above * GetUnitsPerEm(face));
    metrics.descent = to_units(heights->below * GetUnitsPerEm(face));
    return metrics;
  }
  const TT_OS2* const os2 = FindOS2Table(face);
  if (!os2) {
    metrics.ascent = metrics.face_ascent;
    metrics.descent = metrics.face_descent;
    metrics.line_gap = metrics.face_line_gap;
    return metrics;
  }
  // Some fonts tell that the heights for Windows are only there to cut nothing off.
  if (constexpr int use_typographic_heights = 0x80; os2->fsSelection & use_typographic_heights) {
    metrics.ascent = to_units(os2->sTypoAscender);
    metrics.descent = to_units(-os2->sTypoDescender);
    metrics.line_gap = to_units(os2->sTypoLineGap);
    return metrics;
  }
  // Unlike the typographic descender, this one is positive below the baseline and keeps its sign.
  metrics.ascent = to_units(os2->usWinAscent);
  metrics.descent = to_units(os2->usWinDescent);
  // Say 1854 + 434 = 2288 against typographic 1491 + 431 + 307 = 2229, with a height of 2355. At
  // 400 units per em of 2048 the ascent then becomes 447 - 85 + 13 = 375 instead of 362.
  const int total = os2->usWinAscent + os2->usWinDescent;
  // Such fonts expect their gap above the line, as far as the heights for Windows don't hold it already.
  if (total > os2->sTypoAscender - os2->sTypoDescender + os2->sTypoLineGap)
    metrics.ascent = to_units(total) - metrics.descent + to_units(std::max(measures.height - total, 0));
  return metrics;
}

// Raised and lowered text makes the line higher.
LineMetrics MeasureRaisedLine(std::string_view family, const SimpleTextStyle& style,
                              const FreeTypeFace& face) {
  LineMetrics metrics = MeasureLine(family, style, face);
  // One of the two is 0: a rise of 20 adds 20 above the baseline, and a rise of -20 adds 20 below
  // it.
  const std::int32_t above = std::max(style.GetRise(), 0), below = std::max(-style.GetRise(), 0);
  metrics.ascent += above;
  metrics.face_ascent += above;
  metrics.descent += below;
  metrics.face_descent += below;
  return metrics;
}

// A family in one style, with the faces that help it out.
struct FaceGroup {
  FontRequest request;
  // Not null in a group that FindFaces has returned.
  FreeTypeFace* face = nullptr;
  // In the order in which they were found. ChooseFace takes the first that has the character,
  // before it asks the system for another.
  std::vector<FreeTypeFace*> helpers;
  // Of these, the ones in the shapes of the request's language.
  std::vector<FreeTypeFace*> east_asian_helpers;
  // The face for each character that the first one lacks. It never changes, or text would break into other
  // lines when it is laid out again.
  std::map<MarkedCharacter, FreeTypeFace*> faces_by_character;
  // Whether the installed fonts may have given another family, and nobody was told yet.
  bool is_doubtful = false;
};

// Owns the result of shaping. The view refers to the two vectors, so it is good until they change
// or the object goes.
struct StoredText {
  std::vector<ShapedGlyph> glyphs;
  std::vector<ShapedText::Piece> pieces;
  std::int32_t width = 0;

  ShapedText GetView() const { return {glyphs, pieces, width}; }
  std::size_t GetByteSize() const {
    return sizeof *this + glyphs.size() * sizeof(ShapedGlyph) + pieces.size() * sizeof(ShapedText::Piece);
  }
};

// Lets the map of words be searched with a string_view, without a std::string made for each
// lookup.
struct TextHash : std::hash<std::string_view> {
  using is_transparent = void;
};

}  // namespace

// One font for one style. It shares its face group with other fonts of the same family, weight,
// slant and language, so a helper face found for one size serves the others too.
class LayoutFontImpl {
public:
  // The group must already have its face, since shift and metrics are measured from it here.
  LayoutFontImpl(LayoutFontsImpl& fonts, FaceGroup& faces, const SimpleTextStyle& style,
                 std::uint64_t features)
      : m_fonts(fonts),
        m_faces(faces),
        m_style(style),
        m_features(features),
        m_shift(FindTextPositionShift(style, *faces.face)),
        m_metrics(MeasureRaisedLine(faces.request.GetRequestName(), style, *faces.face)) {}

  const SimpleTextStyle& GetStyle() const { return m_style; }
  FreeTypeFace* GetFace() const { return m_faces.face; }
  const LineMetrics& GetLineMetrics() const { return m_metrics; }
  ShapedText ShapeText(std::string_view text);
  // Ends the life of the views that ShapeText gave out for short texts.
  void ForgetWords() { m_words.clear(); }

private:
  void Shape(std::string_view text, StoredText& shaped);
  // For the first of the characters. The face before is null at the start of a piece.
  FreeTypeFace* ChooseFace(std::span<const Character> characters, FreeTypeFace* face_before);
  // Shapes as many of the characters as are to be shown in one face, and returns their number.
  std::size_t ShapePiece(std::span<const Character> characters, StoredText& shaped, double& pen);
  void ShapeCharacters(FreeTypeFace& face, std::span<const Character> characters);
  void PlaceGlyphs(FreeTypeFace& face, std::span<const Character> characters, StoredText& shaped,
                   double& pen);

  LayoutFontsImpl& m_fonts;
  FaceGroup& m_faces;
  // A copy, since the font outlives the style it was asked for with, and its key in
  // LayoutFontsImpl points into the text of this one.
  const SimpleTextStyle m_style;
  const std::uint64_t m_features;
  const Point m_shift;
  const LineMetrics m_metrics;
  // The elements stay where they are when the table grows, so views of earlier words remain good
  // until ForgetWords.
  std::unordered_map<std::string, StoredText, TextHash, std::equal_to<>> m_words;
  // Holds one text at a time: the next long one overwrites what the view of the last refers to.
  StoredText m_long_text;
  // Of faces that the shaper can't read. Measuring a glyph means to load it.
  std::map<std::pair<FreeTypeFace*, char32_t>, ShapedGlyph> m_plain_glyphs;
  // These two only save allocations.
  std::vector<Character> m_characters;
  std::vector<ShapedGlyph> m_glyphs;
};

// Keeps the fonts, the face groups and the providers that find faces. The fonts come back to it
// for the shaper, for faces with missing characters, and to count the memory of their words.
class LayoutFontsImpl {
public:
  LayoutFontsImpl(const SimpleFlowDocument* document, RunInfo* run_info);

  LayoutFont* GetFont(const SimpleTextStyle& style);
  // Null when no installed font has the character.
  FreeTypeFace* FindFaceWith(MarkedCharacter wanted, const FontRequest& request);
  // Called when the face first shows text of the group.
  void ReportReplacement(const FontRequest& request, const FreeTypeFace& face);
  // Called before a font remembers more words.
  void CountWordBytes(std::size_t count);
  const TextShaper& GetShaper() const { return m_shaper; }

private:
  // What of a style the font depends on.
  struct StyleKey {
    // Points into a style or to m_default_family, and owns nothing.
    std::string_view family;
    double size;
    std::int32_t spacing, rise;
    std::uint32_t flags;
    EastAsianLanguage language;
    bool operator==(const StyleKey&) const = default;
  };
  struct StyleKeyHash {
    // The language is left out. Keys that differ in it alone get the same hash and are told apart
    // by the comparison.
    std::size_t operator()(const StyleKey& key) const {
      return std::hash<std::string_view>()(key.family) + 31 * std::hash<double>()(key.size) +
             std::size_t{1009} * key.flags + key.spacing + std::size_t{31} * key.rise;
    }
  };

  void AddDocumentFonts(const SimpleFlowDocument& document);
  StyleKey MakeKey(const SimpleTextStyle& style) const;
  FaceGroup& FindFaces(const FontRequest& request, double size);
  void NoteFont(const FontRequest& request, double size, std::string_view provider);

  RunInfo* const mp_run_info;
  // Has the bytes of some faces.
  std::unique_ptr<ChunkedFileContainer> mp_font_resources;
  // Stands between the bytes above and the providers below, because members are destroyed in
  // reverse order: the providers that refer to the library go first, and the bytes that faces read
  // go after it.
  FT::FreeTypeLibrary m_library;
  // Looks for single missing characters, apart from the list of providers, which looks for
  // families.
  FontSupport::SystemFontProvider m_system_fonts{m_library};
  std::vector<std::unique_ptr<FontSupport::iFontProvider>> m_font_providers;
  const FontSupport::iFontProvider* mp_system_provider = nullptr;
  std::set<std::string> m_reported_families;
  TextShaper m_shaper;
  // Fonts hold references to the groups, which a std::map doesn't move when others are added.
  std::map<FontRequest, FaceGroup> m_face_groups;
  std::string m_default_family = "Arial";
  EastAsianLanguage m_default_language = EastAsianLanguage::e_unknown;
  bool m_is_compatible = false;
  // The keys refer to the texts of the fonts' styles.
  std::unordered_map<StyleKey, std::unique_ptr<LayoutFont>, StyleKeyHash> m_fonts;
  // The fonts in m_fonts own these. None is removed before the end, so the pointers stay good.
  std::vector<LayoutFontImpl*> m_font_impls;
  std::size_t m_word_byte_count = 0;
};

ShapedText LayoutFontImpl::ShapeText(std::string_view text) {
  constexpr std::size_t max_word_size = 64;
  if (text.size() > max_word_size) {
    Shape(text, m_long_text);
    return m_long_text.GetView();
  }
  // Text repeats itself a lot, and a known word needs no shaping at all.
  if (const auto known = m_words.find(text); known != m_words.end()) return known->second.GetView();
  StoredText shaped;
  Shape(text, shaped);
  // Has to come before the word is stored. It may clear the words of all fonts, this one's too,
  // and would otherwise take away the text whose view is returned next.
  m_fonts.CountWordBytes(shaped.GetByteSize() + text.size());
  return m_words.emplace(text, std::move(shaped)).first->second.GetView();
}

void LayoutFontImpl::Shape(std::string_view text, StoredText& shaped) {
  // m_long_text comes in with the content of the last call.
  shaped.glyphs.clear();
  shaped.pieces.clear();
  m_characters.clear();
  for (; !text.empty(); text.remove_prefix(m_characters.back().byte_count))
    m_characters.push_back(ReadCharacter(text));
  // Kept as a fraction over all pieces, so that rounding errors don't add up along the text.
  double pen = 0;
  for (std::span<const Character> rest = m_characters; !rest.empty();)
    rest = rest.subspan(ShapePiece(rest, shaped, pen));
  shaped.width = CutLength(Common::Round(pen));
}

FreeTypeFace* LayoutFontImpl::ChooseFace(std::span<const Character> characters, FreeTypeFace* face_before) {
  MarkedCharacter wanted = {characters[0].code_point};
  // Stays with the letter before, or a mark would be shaped apart from its letter and couldn't be
  // placed on it.
  if (face_before && (IsIgnorable(wanted.character) || IsCombiningMark(wanted.character))) return face_before;
  // Of several marks one can be part of the key: the first that the main face lacks, or else
  // simply the first. If a letter has two marks and just the second is missing, the search goes by
  // the second.
  for (const Character& next : characters.subspan(1)) {
    if (!IsCombiningMark(next.code_point)) break;
    const bool is_missing = FindGlyph(*m_faces.face, next.code_point) == 0;
    if (is_missing || wanted.mark == 0) wanted.mark = next.code_point;
    if (is_missing) break;
  }
  // The main face has precedence, and such characters aren't entered in the map.
  if (IsIgnorable(wanted.character) || HasCharacter(*m_faces.face, wanted)) return m_faces.face;
  // A new entry starts as null and is filled in at the end of this method.
  const auto [known, is_new] = m_faces.faces_by_character.try_emplace(wanted);
  if (!is_new) return known->second;
  const bool is_east_asian = FontSupport::IsEastAsian(wanted.character);
  // Neighbours look best in one font.
  const std::vector<FreeTypeFace*>& helpers = is_east_asian ? m_faces.east_asian_helpers : m_faces.helpers;
  const auto helper = std::find_if(helpers.begin(), helpers.end(),
                                   [&](FreeTypeFace* face) { return HasCharacter(*face, wanted); });
  FreeTypeFace* face = helper != helpers.end() ? *helper : nullptr;
  if (!face) {
    face = m_fonts.FindFaceWith(wanted, m_faces.request);
    // An East Asian face joins both lists. One found for other characters stays out of the second,
    // since it may have the shapes of another language, and so an East Asian character leads to a
    // search of its own.
    if (face) m_faces.helpers.push_back(face);
    if (face && is_east_asian) m_faces.east_asian_helpers.push_back(face);
  }
  // A failed search is remembered as well. The main face then shows its box for a missing
  // character, and the system isn't asked again.
  return known->second = face ? face : m_faces.face;
}

std::size_t LayoutFontImpl::ShapePiece(std::span<const Character> characters, StoredText& shaped,
                                       double& pen) {
  // Keeps the positions within the range of the shaper.
  constexpr std::size_t max_count = 4096;
  // Null, since at the start of a piece there is no face that a mark could stay with.
  FreeTypeFace& face = *ChooseFace(characters, nullptr);
  std::size_t count = 1;
  // Takes in characters as long as they choose the same face. At an em of 64000 each, the 4096
  // allowed come to 262144000, well within 32 bits.
  while (count < std::min(characters.size(), max_count) &&
         ChooseFace(characters.subspan(count), &face) == &face)
    ++count;
  // Decided by the first character of the piece. After a space or a symbol the doubt remains, and
  // a later piece may still bring the message.
  if (m_faces.is_doubtful && !LooksAlikeInAllFonts(characters[0].code_point)) {
    m_faces.is_doubtful = false;
    m_fonts.ReportReplacement(m_faces.request, face);
  }
  ShapeCharacters(face, characters.first(count));
  PlaceGlyphs(face, characters.first(count), shaped, pen);
  return count;
}

void LayoutFontImpl::ShapeCharacters(FreeTypeFace& face, std::span<const Character> characters) {
  const auto find_shown = [&](char32_t character) {
    constexpr char32_t zero_width_non_joiner = 0x200C, zero_width_joiner = 0x200D;
    // The joiners pass unchanged even if the face lacks them, because they tell the shaper how to
    // join the letters beside them.
    if (character == zero_width_non_joiner || character == zero_width_joiner) return character;
    const char32_t lookalike = FindLookalike(character);
    return lookalike != 0 && FindGlyph(face, character) == 0 ? lookalike : character;
  };
  if (CanBeShaped(face)) {
    std::u32string shown;
    // One shown character for each one of the text. PlaceGlyphs relies on this when it deals out
    // the original characters to the glyphs.
    for (const Character& character : characters) shown += find_shown(character.code_point);
    const bool is_arabic = std::any_of(shown.begin(), shown.end(), IsArabic);
    if (is_arabic) JoinLetters(face, shown);
    std::string text;
    for (const char32_t character : shown) Uni::AppendUTF8(character, text);
    std::string_view view = text;
    m_fonts.GetShaper().Shape(view, m_glyphs, *face.GetShaperFont(), 1, {}, {}, m_features);
    // After the shaping, as the glyphs still have to be matched with the placeholders in the shown
    // text.
    if (is_arabic) MarkJoinedLetters(shown, m_glyphs);
    return;
  }
  m_glyphs.clear();
  std::int32_t x = 0;
  for (const Character& character : characters) {
    // The face is part of the key, since helper faces have other glyphs for the same character.
    const auto [entry, is_new] = m_plain_glyphs.try_emplace({&face, character.code_point});
    ShapedGlyph& glyph = entry->second;
    if (is_new) {
      // Marks a glyph with a character of its own. PlaceGlyphs puts in the real number of bytes.
      glyph.byte_count = 1;
      FT_Fixed advance = 0;
      // An ignorable character keeps index 0 and no width. With its byte count of 1 it still isn't
      // taken for a further character.
      if (!IsIgnorable(character.code_point)) {
        glyph.glyph_index = FindGlyph(face, find_shown(character.code_point));
        FT_Get_Advance(face.Get(), glyph.glyph_index, FT_LOAD_NO_SCALE, &advance);
      }
      // The advance comes in font units and is brought to the shaper's scale: 500 of 1000 units
      // per em become 32000.
      glyph.advance =
          Common::Round(static_cast<double>(advance) * s_shaped_units_per_em / GetUnitsPerEm(face));
    }
    m_glyphs.push_back(glyph);
    // Set on the copy, since the remembered glyph serves at any place.
    m_glyphs.back().x = x;
    x += glyph.advance;
  }
}

void LayoutFontImpl::PlaceGlyphs(FreeTypeFace& face, std::span<const Character> characters,
                                 StoredText& shaped, double& pen) {
  // Width and height are scaled apart, because superscripts and subscripts may have different
  // sizes for the two.
  const auto [width, height] = ActualPointSize(m_style, face);
  // At 10 points this is 400 / 64000 = 0.00625, so an advance of 32000 becomes 200 layout units.
  const double scale_x = width / 64.0 * 40 / s_shaped_units_per_em;
  const double scale_y = height / 64.0 * 40 / s_shaped_units_per_em;
  const std::size_t start = shaped.glyphs.size();
  double advance_sum = 0, spacing_sum = 0;
  // Index of the glyph to which the bytes of further characters are added.
  std::size_t owner = start;
  for (ShapedGlyph glyph : m_glyphs) {
    const bool is_further_character = glyph.glyph_index == 0 && glyph.byte_count == 0;
    // Whether the glyph uses up a character of the text. Additional glyphs without bytes don't.
    const bool has_character = (is_further_character || glyph.byte_count > 0) && !characters.empty();
    double spacing = 0;
    if (!is_further_character) {
      owner = shaped.glyphs.size();
      // Added once for a glyph that begins a character: a ligature of three letters gets it once,
      // and a separate accent not at all.
      if (has_character && !IsIgnorable(characters[0].code_point)) spacing = m_style.GetSpacingAdjust();
    }
    // Placed from the unrounded sums, not from the rounded advances before it, so a glyph is off
    // by no more than its own rounding.
    glyph.x = CutLength(Common::Round(pen + glyph.x * scale_x + spacing_sum) + m_shift.x);
    // The shaper's y grows upwards and that of the layout downwards.
    glyph.y = CutLength(m_shift.y - Common::Round(glyph.y * scale_y));
    advance_sum += is_further_character ? 0 : glyph.advance;
    glyph.advance = is_further_character ? 0 : CutLength(Common::Round(glyph.advance * scale_x + spacing));
    // Counted anew from the text, since the shaper saw the replaced characters: a '-' has one
    // byte, but the U+2010 it stands for has three.
    glyph.byte_count = 0;
    spacing_sum += spacing;
    shaped.glyphs.push_back(glyph);
    if (!has_character) continue;
    // The shaper may have seen other characters than the text has.
    shaped.glyphs.back().code_point = characters[0].code_point;
    shaped.glyphs[owner].byte_count += characters[0].byte_count;
    characters = characters.subspan(1);
  }
  pen += advance_sum * scale_x + spacing_sum;
  // Pieces follow each other in the glyph list, so the number of glyphs is enough to find them
  // again.
  shaped.pieces.push_back({&face, shaped.glyphs.size() - start});
}

LayoutFontsImpl::LayoutFontsImpl(const SimpleFlowDocument* document, RunInfo* run_info)
    : mp_run_info(run_info) {
  // The order of the providers is their precedence. Fonts of the document come first, then files
  // in the current directory, then installed fonts, and last the standard ones.
  if (document) AddDocumentFonts(*document);
  m_font_providers.push_back(
      std::make_unique<FontSupport::FilenameFontFinder>(std::vector<std::string>{"./"}, m_library));
  m_font_providers.push_back(std::make_unique<FontSupport::SystemFontProvider>(m_library));
  // FindFaces compares with this to see which groups may have got another family than they asked
  // for.
  mp_system_provider = m_font_providers.back().get();
  m_font_providers.push_back(std::make_unique<StandardFontProvider>(m_library));
}

void LayoutFontsImpl::AddDocumentFonts(const SimpleFlowDocument& document) {
  m_is_compatible = document.IsCompatible();
  // Styles that name no family or language of their own get those of the default paragraph style,
  // through MakeKey.
  const SimpleTextStyle& style = document.DefaultParagraphStyle().TextStyle();
  m_default_family = style.GetFontFace();
  m_default_language = style.GetEastAsianLanguage();
  m_font_providers.push_back(std::make_unique<EmbeddedFontProvider>(document, m_library));
  if (auto provider = document.CreateFontContainerProvider(m_library))
    m_font_providers.push_back(std::move(provider));
  if (document.GetFontResourceData().empty()) return;
  mp_font_resources = std::make_unique<ChunkedFileContainer>(document.GetFontResourceData());
  m_font_providers.push_back(std::make_unique<BoxFontLibrary>(*mp_font_resources, m_library));
}

LayoutFontsImpl::StyleKey LayoutFontsImpl::MakeKey(const SimpleTextStyle& style) const {
  // Small capitals with all capitals have a flag of their own, because ActualPointSize makes the
  // letters smaller just for the two together. All capitals alone change nothing about the font.
  const bool flags[] = {style.GetBold(),
                        style.GetItalic(),
                        style.GetSmallCaps(),
                        style.GetSmallCaps() && style.GetAllCaps(),
                        style.GetSuperScript(),
                        style.GetSubScript(),
                        style.GetKerning(),
                        style.GetStandardLigatures(),
                        style.GetContextualLigatures(),
                        style.GetHistoricalLigatures(),
                        style.GetDiscretionaryLigatures(),
                        style.GetEastAsianSerifs()};
  StyleKey key = {
      style.GetFontFace(),         style.GetPointSize(), style.GetSpacingAdjust(), style.GetRise(), 0,
      style.GetEastAsianLanguage()};
  // Done before the lookup, so that a style without a family shares the font of one that names the
  // default.
  if (key.family.empty()) key.family = m_default_family;
  if (key.language == EastAsianLanguage::e_unknown) key.language = m_default_language;
  // Each flag takes one bit: on, off, on would give 5. The twelve fit easily into 32 bits.
  for (const bool flag : flags) key.flags = key.flags << 1 | flag;
  return key;
}

LayoutFont* LayoutFontsImpl::GetFont(const SimpleTextStyle& style) {
  const StyleKey key = MakeKey(style);
  if (const auto known = m_fonts.find(key); known != m_fonts.end()) return known->second.get();
  FontRequest request;
  request.AssignName(key.family);
  if (style.GetBold()) request.SetStyle(FontRequest::e_bold);
  if (style.GetItalic()) request.SetStyle(FontRequest::e_italic);
  if (style.GetEastAsianSerifs()) request.SetStyle(FontRequest::e_east_asian_serifs);
  request.SetLanguage(key.language);
  FaceGroup& faces = FindFaces(request, key.size);
  auto impl = std::make_unique<LayoutFontImpl>(
      *this, faces, style, ChooseFeatures(style, faces.face->IsBoxFont(), m_is_compatible));
  m_font_impls.push_back(impl.get());
  // The first key may point into the caller's style, which can go away. This one points into the
  // font's own copy, and has to be made before impl is moved.
  const StyleKey lasting_key = MakeKey(impl->GetStyle());
  return m_fonts.emplace(lasting_key, std::make_unique<LayoutFont>(std::move(impl))).first->second.get();
}

// The size matters just for the note: faces have one size, so a group serves them all.
FaceGroup& LayoutFontsImpl::FindFaces(const FontRequest& request, double size) {
  const auto [entry, is_new] = m_face_groups.try_emplace(request);
  FaceGroup& group = entry->second;
  if (!is_new) return group;
  group.request = request;
  for (const auto& provider : m_font_providers) {
    try {
      // Null means that this provider has no such font, and the next one is asked, as after an
      // exception.
      group.face = provider->FindFont(request, s_face_size, s_face_resolution);
    } catch (const FT::FreeTypeException&) {
      // Documents bring damaged fonts, and the next provider may have a sound one.
    }
    if (!group.face) continue;
    group.is_doubtful = provider.get() == mp_system_provider;
    NoteFont(request, size, provider->GetProviderName());
    return group;
  }
  // Without this, the next request for the same font would find the entry, take it for known and
  // get a group without a face.
  m_face_groups.erase(entry);
  FLX_CHECK_AS(LayoutException, false, "Cannot load font, and cannot find any fallback fonts.");
}

void LayoutFontsImpl::NoteFont(const FontRequest& request, double size, std::string_view provider) {
  if (!mp_run_info) return;
  char points[32];
  // Gives the shortest form, such as 10.5, whatever the locale. The 32 characters are enough for
  // any double.
  const std::size_t length = std::to_chars(std::begin(points), std::end(points), size).ptr - points;
  mp_run_info->GetSink().AddNote("fonts", "found " + request.GetStyledName() + ' ' +
                                              std::string(points, length) + "pt using the " +
                                              std::string(provider));
}

void LayoutFontsImpl::ReportReplacement(const FontRequest& request, const FreeTypeFace& face) {
  const std::string family(request.GetRequestName());
  const char* const found = face.Get()->family_name;
  // The family is entered just when a message could be given, and a second attempt for it ends
  // here. A family that is installed under its root name isn't reported.
  if (!mp_run_info || !found || !m_reported_families.insert(family).second ||
      FontSupport::SystemFonts::HasFamily(std::string(FontSupport::FindRootFamily(family))))
    return;
  mp_run_info->GetSink().AddMessage(family + " isn't installed, and " + found + " takes its place", 0,
                                    __LINE__, __FILE__);
}

FreeTypeFace* LayoutFontsImpl::FindFaceWith(MarkedCharacter wanted, const FontRequest& request) {
  const char32_t code_points[] = {wanted.character, wanted.mark};
  FontRequest extended_request = request;
  // The mark is asked for too, if there is one, so that one face can show both.
  extended_request.SetCodePoints(std::span(code_points).first(wanted.mark == 0 ? 1 : 2));
  try {
    return m_system_fonts.FindFont(extended_request, s_face_size, s_face_resolution);
  } catch (const FT::FreeTypeException&) {
    // A font that can't be loaded counts as none found, and ChooseFace falls back to the main
    // face.
    return nullptr;
  }
}

void LayoutFontsImpl::CountWordBytes(std::size_t count) {
  constexpr std::size_t max_byte_count = 4 << 20;
  m_word_byte_count += count;
  if (m_word_byte_count <= max_byte_count) return;
  // All fonts start afresh, as nothing records which words were used last. The word now being
  // added isn't stored yet, so the count begins with it.
  for (LayoutFontImpl* const font : m_font_impls) font->ForgetWords();
  m_word_byte_count = count;
}

LayoutFont::LayoutFont(std::unique_ptr<LayoutFontImpl> impl) : mp_impl(std::move(impl)) {}
// Defined here because the unique_ptr needs the complete implementation class to delete it. The
// same goes for LayoutFonts.
LayoutFont::~LayoutFont() = default;
FreeTypeFace* LayoutFont::GetFace() const { return mp_impl->GetFace(); }
const LineMetrics& LayoutFont::GetLineMetrics() const { return mp_impl->GetLineMetrics(); }
ShapedText LayoutFont::ShapeText(std::string_view text) { return mp_impl->ShapeText(text); }

LayoutFonts::LayoutFonts(const SimpleFlowDocument* document, RunInfo* run_info)
    : mp_impl(std::make_unique<LayoutFontsImpl>(document, run_info)) {}
LayoutFonts::~LayoutFonts() = default;
LayoutFont* LayoutFonts::GetFont(const SimpleTextStyle& style) { return mp_impl->GetFont(style); }

// Returns width and height in 64ths of a point: 12 points with a script size of 600 in 1000 give
// 12 * 0.6 * 64 = 460.8, so 461.
std::pair<std::uint32_t, std::uint32_t> ActualPointSize(const SimpleTextStyle& style,
                                                        const FreeTypeFace& face) {
  const double em = GetUnitsPerEm(face);
  double x = em, y = em;
  const TT_OS2* const os2 = FindOS2Table(face);
  if (os2 && style.GetSuperScript()) {
    x = os2->ySuperscriptXSize;
    y = os2->ySuperscriptYSize;
  } else if (os2 && style.GetSubScript()) {
    x = os2->ySubscriptXSize;
    y = os2->ySubscriptYSize;
  }
  // Few fonts have such letters of their own.
  constexpr double small_capital = 0.8;
  // Applies on top of the script size, so a superscript of 0.6 comes down to 0.48.
  if (style.GetSmallCaps() && style.GetAllCaps()) {
    x *= small_capital;
    y *= small_capital;
  }
  // Some fonts leave the script sizes at 0. If one is given it serves for both directions, and if
  // none is, the text keeps its full size.
  if (x <= 0 || y <= 0) x = y = std::max(x, y) > 0 ? std::max(x, y) : em;
  // Larger and smaller text can't be told apart anyway, but would take the lengths out of their range.
  constexpr double min_size = 0.025, max_size = 1638;
  const double size = Common::Clip(style.GetPointSize(), min_size, max_size);
  const auto scale = [&](double part) {
    // Clipped again after scaling, since a part of the smallest size would fall below it. The
    // least result is 0.025 * 64 = 1.6, rounded to 2, so a size is never 0.
    return static_cast<std::uint32_t>(Common::Round(64 * Common::Clip(size * part / em, min_size, max_size)));
  };
  return {scale(x), scale(y)};
}

}  // namespace flx::Layout
