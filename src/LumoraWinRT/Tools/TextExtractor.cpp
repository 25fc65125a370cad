/*
 * Extracts the text of a page and gives it out whole or as lines, words and styles. Begin runs the
 * core extraction and stores the result in an ExtractedText, which the extractor shares with the
 * parts taken from it. A line leads to its words and to the next line, a word to the next word,
 * and both to styles, each in a new wrapper with the same shared result. Parts thus stay readable
 * after the extractor has gone on to another page, but a style first checks that its font still
 * exists.
 */
#include "PDF/Text/Extract/TextExtractor.h"

#include <algorithm>
#include <map>

#include <folivex/PDF/Annot.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/PDF/Tools/TextExtractor.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/Base/Holder.h"
#include "PDF/Annots/Annot.h"

namespace folivex::Internal {

namespace {

using CoreExtractor = core::TextExtractor;

// What an extraction found. Its lines, words and styles share it, so the extractor can go on.
class ExtractedText {
public:
  explicit ExtractedText(std::shared_ptr<const core::TextExtractorData> data) : m_data(std::move(data)) {
    // The styles hold bare pointers to fonts, so the watches have to be set up now, while the
    // fonts are there. If styles use the fonts A, B and A, the third try_emplace finds A and adds
    // nothing.
    for (const core::TextExtractorData::StyleRec& style : m_data->GetStyles())
      m_fonts.try_emplace(style.font, style.font);
  }
  const core::TextExtractorData& GetData() const { return *m_data; }
  // The document may have lost the font since.
  void CheckFont(const flx::SDF::Obj* font) const {
    // The pointer serves only as a key and isn't followed, so it may already be stale. The map has
    // an entry for the font of each style in this data.
    if (m_fonts.at(font).IsGone()) ThrowClosed();
  }

private:
  const std::shared_ptr<const core::TextExtractorData> m_data;
  std::map<const flx::SDF::Obj*, flx::SDF::ObjWatch> m_fonts;
};

template <class Item>
struct TextPart {
  // Keeps the extracted data alive for as long as the item refers to it. It is null in the parts
  // that New makes, so the item's validity has to be tested before this is used.
  std::shared_ptr<const ExtractedText> text;
  Item item;
};
using LinePart = TextPart<CoreExtractor::Line>;
using WordPart = TextPart<CoreExtractor::Word>;
using StylePart = TextPart<CoreExtractor::Style>;

class TextExtractorStyleImpl final : public Holder<PDF::TextExtractorStyle, StylePart> {
  // Comes before a read of the style, so that a lost font raises an error instead of being
  // followed. An invalid style skips the check, because it has no record and its text may be null.
  static const CoreExtractor::Style& GetSafe(const StylePart& style) {
    if (style.item.IsValid()) style.text->CheckFont(style.item.GetRecord()->font);
    return style.item;
  }
  template <class T>
  auto Get(T (CoreExtractor::Style::*getter)() const) {
    return Call([=](const StylePart& style) { return (GetSafe(style).*getter)(); });
  }

public:
  using Holder::Holder;
  Ref<SDF::Obj> GetFont() override {
    return Call([](const StylePart& style) {
      if (!style.item.IsValid()) static_cast<void>(style.item.GetFont());
      return GetSafe(style).GetRecord()->font;
    });
  }
  String GetFontName() override { return Get(&CoreExtractor::Style::GetFontName); }
  double GetFontSize() override { return Get(&CoreExtractor::Style::GetFontSize); }
  std::int32_t GetWeight() override { return Get(&CoreExtractor::Style::GetWeight); }
  bool IsItalic() override { return Get(&CoreExtractor::Style::IsItalic); }
  bool IsSerif() override { return Get(&CoreExtractor::Style::IsSerif); }
  Color GetColor() override {
    Color color;
    Call([&](const StylePart& style) {
      const auto [red, green, blue] = GetSafe(style).GetColor();
      color = {0, red, green, blue};
    });
    return color;
  }
  bool Equals(const Ref<Object>& other) override {
    return Call([&](const StylePart& style) {
      // The cast gives null both for a null reference and for an object of another class, so
      // either compares as unequal.
      const auto* const same_class = dynamic_cast<const TextExtractorStyleImpl*>(other.get());
      return same_class && style.item.IsSame(Of(*same_class).item);
    });
  }
  void Assign(const Ref<PDF::TextExtractorStyle>& other) override { CopyFrom(other); }
};

Ref<PDF::TextExtractorStyle> MakeStyle(const std::shared_ptr<const ExtractedText>& text,
                                       const CoreExtractor::Style& style) {
  return Make<TextExtractorStyleImpl>(StylePart{text, style});
}

// What lines and words have in common. A part that isn't valid answers zero for all that it would read.
template <class Interface, class Part>
class TextPartImpl : public Holder<Interface, Part> {
  using Base = Holder<Interface, Part>;

protected:
  template <class F>
  auto Read(F function) {
    // The function doesn't run for an invalid part. Its return type supplies the answer instead,
    // such as 0 for a count or false for a flag.
    return this->Call([&](const Part& part) {
      using Result = decltype(function(part));
      return part.item.IsValid() ? function(part) : Result();
    });
  }

public:
  using Base::Base;
  bool IsValid() override {
    return this->Call([](const Part& part) { return part.item.IsValid(); });
  }
  Ref<PDF::Rect> GetBBox() override {
    return Read([](const Part& part) { return part.item.GetBBox(); });
  }
  Ref<PDF::TextExtractorStyle> GetStyle() override {
    // Read isn't used here because an invalid part still has to answer with a style object. It
    // gets one around a default style.
    return this->Call([](const Part& part) {
      return MakeStyle(part.text, part.item.IsValid() ? part.item.GetStyle() : CoreExtractor::Style());
    });
  }
  std::int32_t GetCurrentNum() override {
    return Read([](const Part& part) { return part.item.GetNumber(); });
  }
  bool Equals(const Ref<Object>& other) override {
    return this->Call([&](const Part& part) {
      const auto* const same_class = dynamic_cast<const TextPartImpl*>(other.get());
      return same_class && part.item.IsSame(Base::Of(*same_class).item);
    });
  }
  void Assign(const Ref<Interface>& other) override { this->CopyFrom(other); }
};

class TextExtractorWordImpl final : public TextPartImpl<PDF::TextExtractorWord, WordPart> {
public:
  using TextPartImpl::TextPartImpl;
  std::int32_t GetNumGlyphs() override {
    return Read([](const WordPart& word) { return word.item.CountGlyphs(); });
  }
  Ref<PDF::TextExtractorStyle> GetCharStyle(std::int32_t index) override {
    return Call([=](const WordPart& word) {
      // The index counts from the start of the word, while FindStyle wants the place in the whole
      // extraction: with first_char = 120, index 3 gives 123. The sum is made in 64 bits so that
      // it can't overflow. An invalid word gives -1.
      const std::int64_t character =
          word.item.IsValid() ? index + std::int64_t{word.item.GetRecord().first_char} : -1;
      // For a negative place the style gets null, and word.text, which is null in a word made by
      // New, isn't touched.
      return MakeStyle(word.text, CoreExtractor::Style(
                                      character < 0 ? nullptr : word.text->GetData().FindStyle(character)));
    });
  }
  std::int32_t GetStringLen() override {
    return Read([](const WordPart& word) { return word.item.GetTextLength(); });
  }
  String GetString() override {
    return Read([](const WordPart& word) { return WrapPageText(word.item.GetText()); });
  }
  Ref<PDF::TextExtractorWord> GetNextWord() override {
    return Call([](const WordPart& word) {
      // The result is never a null reference: an invalid word just gives another invalid one. A
      // loop over the words therefore has to end on IsValid.
      return Make<TextExtractorWordImpl>(
          WordPart{word.text, word.item.IsValid() ? word.item.NextWord() : word.item});
    });
  }
};

class TextExtractorLineImpl final : public TextPartImpl<PDF::TextExtractorLine, LinePart> {
public:
  using TextPartImpl::TextPartImpl;
  std::int32_t GetNumWords() override {
    return Read([](const LinePart& line) { return line.item.CountWords(); });
  }
  bool IsSimpleLine() override {
    return Read([](const LinePart& line) { return line.item.IsAxisAligned(); });
  }
  Ref<PDF::TextExtractorWord> GetFirstWord() override { return GetWord(0); }
  Ref<PDF::TextExtractorWord> GetWord(std::int32_t index) override {
    return Call([=](const LinePart& line) {
      // A negative index counts as 0, so -3 gives the first word. The upper end is left to WordAt.
      // An invalid line gives a default word.
      return Make<TextExtractorWordImpl>(WordPart{
          line.text, line.item.IsValid() ? line.item.WordAt(std::max(index, 0)) : CoreExtractor::Word()});
    });
  }
  Ref<PDF::TextExtractorLine> GetNextLine() override {
    return Call([](const LinePart& line) {
      // As with words, an invalid line gives an invalid line and not null, so a loop has to test
      // IsValid.
      return Make<TextExtractorLineImpl>(
          LinePart{line.text, line.item.IsValid() ? line.item.NextLine() : line.item});
    });
  }
  std::int32_t GetParagraphID() override {
    return Read([](const LinePart& line) { return line.item.GetParaId(); });
  }
  std::int32_t GetFlowID() override {
    return Read([](const LinePart& line) { return line.item.GetFlowId(); });
  }
  bool EndsWithHyphen() override {
    return Read([](const LinePart& line) { return line.item.HasHyphenEnd(); });
  }
};

// It belongs to the document of the page that was extracted last.
class TextExtractorImpl final : public Holder<PDF::TextExtractor, CoreExtractor> {
public:
  using Holder::Holder;

  void Begin(const Ref<PDF::Page>& page, const Ref<PDF::Rect>& clip, std::uint32_t flags) override {
    Guard(page, [&] {
      CheckNotDisposed();
      // Both arguments are converted before the extractor changes, so if one of them fails, the
      // earlier extraction stays in place. A null box means that no clip was given.
      const core::Page& core_page = Use(page);
      const core::Rect* const box = clip ? &Use(clip) : nullptr;
      MoveTo(HolderBase::Of(*page), nullptr);
      // The extractor uses its memory again unless somebody shares it.
      m_text = nullptr;
      // A wrapper of its own, separate from the page object that the caller passed in. GetAsXML
      // needs it later.
      m_page = Wrap(core_page);
      CoreExtractor& extractor = Of(*this);
      extractor.Begin(core_page, box, flags);
      // Set last, so that if the extraction throws, the text stays null as cleared above and
      // GetNumLines answers 0.
      m_text = std::make_shared<ExtractedText>(extractor.GetData());
    });
  }
  std::int32_t GetWordCount() override { return Call(&CoreExtractor::CountWords); }
  String GetAsText(bool dehyphen) override {
    return Call([=](const CoreExtractor& extractor) {
      flx::UString text;
      extractor.GetAsText(text, dehyphen);
      return WrapPageText(text.Units());
    });
  }
  String GetAsXML(std::uint32_t flags) override {
    return Call([&](const CoreExtractor& extractor) {
      // The page is used for the effect of the call alone, and the result is dropped. Before the
      // first Begin there is no page, and the step is left out.
      if (m_page) Use(m_page);
      flx::UString xml;
      extractor.GetAsXML(xml, flags);
      return WrapPageText(xml.Units());
    });
  }
  String GetTextUnderAnnot(const Ref<PDF::IAnnot>& annot) override {
    return Call([&](const CoreExtractor& extractor) {
      return WrapPageText(extractor.GetAnnotationText(Use(annot)).Units());
    });
  }
  std::int32_t GetNumLines() override {
    return Call([&](const CoreExtractor& extractor) { return m_text ? extractor.CountLines() : 0; });
  }
  Ref<PDF::TextExtractorLine> GetFirstLine() override {
    return Call([&](const CoreExtractor& extractor) {
      // The line takes a share of the text. A later Begin gives up only the extractor's own share,
      // so this line and the parts reached from it keep their data.
      return Make<TextExtractorLineImpl>(LinePart{m_text, extractor.GetFirstLine()});
    });
  }

private:
  // Null when nothing was extracted.
  std::shared_ptr<const ExtractedText> m_text;
  // Null when it isn't valid.
  Ref<PDF::Page> m_page;
};

struct TextExtractorStatics final : PDF::TextExtractor::Statics {
  Ref<PDF::TextExtractor> New() override {
    return Guard([] { return Make<TextExtractorImpl>(CoreExtractor()); });
  }
};
Registration<TextExtractorStatics> text_extractor_registration;

// Serves lines, words and styles alike. New wraps a default part that belongs to no extraction;
// Assign can later copy a real one into it.
template <class Interface, class Impl, class Part>
struct TextPartStatics final : Interface::Statics {
  Ref<Interface> New() override {
    return Guard([] { return Make<Impl>(Part()); });
  }
};
Registration<TextPartStatics<PDF::TextExtractorLine, TextExtractorLineImpl, LinePart>> text_line_registration;
Registration<TextPartStatics<PDF::TextExtractorWord, TextExtractorWordImpl, WordPart>> text_word_registration;
Registration<TextPartStatics<PDF::TextExtractorStyle, TextExtractorStyleImpl, StylePart>>
    text_style_registration;

}  // namespace

}  // namespace folivex::Internal
