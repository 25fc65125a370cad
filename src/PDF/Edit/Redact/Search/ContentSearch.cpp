#include "PDF/Edit/Redact/Search/ContentSearch.h"

#include <algorithm>
#include <array>
#include <optional>
#include <set>
#include <tuple>

#include "Common/Exception.h"
#include "Common/Text/ValidUTF8.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/IFallible.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Read/NestedContent.h"
#include "PDF/Content/Syntax/ContentResources.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "PDF/Edit/Redact/Search/HiddenWords.h"
#include "PDF/Edit/Redact/Search/StructureTexts.h"
#include "PDF/Pages/Page.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Extract/TextExtractorData.h"
#include "PDF/Text/Extract/TextExtractorImpl.h"
#include "SDF/Damage.h"
#include "SDF/StdName.h"
#include "SDF/Values.h"

namespace flx::PDF {

using Common::Matrix2D;
using SDF::Obj;

namespace {

// By chance, names such as "F1" have any text that is shorter.
constexpr std::size_t s_least_length = 3;
// Between texts of which none goes on in the next. Expressions find the end of each.
constexpr std::string_view s_end = "\n|\n";

// What is said of content, and read in its place.
bool IsInTextOf(const Obj* properties, LetterMatchers matchers) {
  if (!properties || !properties->IsContainer() || properties->IsArray()) return false;
  for (const SDF::StdName key : s_told_texts)
    if (IsAnyIn(SDF::GetText(properties->FindObj(key)).Units(), matchers)) return true;
  return false;
}

std::string ReadToEnd(Filters::Filter& data) {
  std::string bytes;
  for (; data.Size() > 0; data.Consume(data.Size()))
    bytes.append(reinterpret_cast<const char*>(data.Begin()), data.Size());
  return bytes;
}

// Where our decoder ends, that of another reader may go on.
bool IsCutByDamage(const Obj& stream, const Filters::Filter& data) {
  if (!Filters::HasFailed(data)) return false;
  const Obj* const filter = stream.FindObj(SDF::e_Filter);
  const bool is_flate =
      SDF::IsNamed(filter, "FlateDecode") ||
      (filter && filter->IsArray() && filter->Size() == 1 && SDF::IsNamed(filter->GetAt(0), "FlateDecode"));
  if (!is_flate) return true;
  // It may only be the checksum that is wrong.
  constexpr std::size_t header_size = 2;
  auto compressed = stream.GetRawStream(true);
  if (compressed->Size() <= header_size) return true;
  compressed->Consume(header_size);
  Filters::FlateDecode inflated(std::move(compressed), /*raw=*/true);
  ReadToEnd(inflated);
  return inflated.HasFailed();
}

// In the comments of code, and in strings that no operator for text takes.
bool IsInCode(std::string_view content, LetterMatchers matchers) {
  std::string texts;
  // Without the strings whose operator is still to come.
  std::size_t kept_size = 0;
  int string_depth = 0;
  for (std::size_t i = 0; i < content.size(); ++i) {
    const char c = content[i];
    if (c == '(' && string_depth++ == 0) {
      texts += s_end;
    } else if (string_depth > 0) {
      string_depth -= c == ')';
      if (c != '\\' && string_depth > 0) texts += c;
      if (c == '\\' && ++i < content.size()) texts += content[i];
    } else if (c == '%') {
      const std::string_view comment = content.substr(i, content.find_first_of("\r\n", i) - i);
      texts.append(comment) += s_end;
      kept_size = texts.size();
      i += comment.size();
    } else if (c == '\'' || c == '"' || content.substr(i, 2) == "Tj" || content.substr(i, 2) == "TJ") {
      texts.resize(kept_size);
    } else if (IsEnglishLetter(static_cast<char16_t>(c))) {
      kept_size = texts.size();
    }
  }
  return IsAnyIn(UString(texts, UString::e_winansi).Units(), matchers);
}

double GetArea(const Rect& box) { return (box.x2 - box.x1) * (box.y2 - box.y1); }

class ContentSearch {
public:
  ContentSearch(LetterMatchers matchers, StreamSet& drawn, bool skips_damage = false)
      : m_matchers(matchers), m_drawn(drawn), m_skips_damage(skips_damage) {}

  ElementReader& GetReader() { return m_reader; }
  void SetStructure(const StructureTexts& texts, const Obj& page) {
    mp_structure = &texts;
    m_containers = {&page};
    m_allowance.Restart(&page);
  }

  // That of a page, or a stream. Takes null.
  void SearchCode(const Obj* contents) {
    if (!contents || m_skips_damage) return;
    for (std::size_t i = 0; contents->IsArray() && i < contents->Size(); ++i) SearchCode(contents->GetAt(i));
    if (!contents->IsStream() || !m_checked.insert(contents->GetDirect()).second) return;
    m_must_fail = true;
    const auto data = contents->GetDecodedStream();
    const std::string content = ReadToEnd(*data);
    m_must_fail = false;
    m_hits.is_cut |= IsCutByDamage(*contents, *data);
    m_hits.must_rewrite |= m_hits.is_cut || IsInCode(content, m_matchers);
  }

  // Takes null.
  void SearchNames(const Obj* resources) {
    if (resources && !m_skips_damage && m_checked.insert(resources->GetDirect()).second)
      m_hits.must_rewrite |= IsInResourceNames(resources, m_matchers);
  }

  // Once the content was read. Numbers may be stamped on scans.
  bool IsPicture(const Page& page) const {
    return !m_has_invisible_text && m_early_image_area > GetArea(page.GetBox(Page::e_crop)) / 2;
  }

  // The reader has begun.
  ContentHits Run() {
    m_hits.text = SearchSheet(/*is_page=*/mp_structure);
    m_reader.End();
    if (m_glyph_texts) m_glyph_texts->Search(m_matchers, m_hits);
    m_hidden_words.Fit(m_hits.regions);
    return std::move(m_hits);
  }

private:
  // Of marked content.
  struct Sequence {
    // The properties have a hit.
    bool is_told;
    // Where the texts began that are told of it, by their tellers; null for none.
    std::array<SearchedSheet*, 2> sheets;
  };

  SearchedText SearchSheet(bool is_page) {
    SearchedSheet sheet(is_page);
    ReadLevel(sheet);
    return sheet.Search(m_matchers, m_hits);
  }

  void ReadLevel(SearchedSheet& sheet) {
    const std::size_t outer_depth = m_open_sequences.size(), container_count = m_containers.size();
    while (const Element* const element = Next()) {
      m_must_fail = element->GetType() == Element::e_text && !m_skips_damage;
      try {
        Process(*element, sheet);
      } catch (const Common::BadAllocException&) {
        throw;
      } catch (const Common::Exception&) {
        // What can't be drawn doesn't keep the rest from being searched. But text that can't be read, here or
        // in a form, may be the one to remove.
        if (m_must_fail || m_allowance.IsUsedUp()) throw;
        m_containers.resize(container_count);
      }
    }
    while (m_open_sequences.size() > outer_depth) EndSequence();
  }

  const Element* Next() {
    return m_skips_damage ? NextSkippingErrors(m_reader) : NextWithAllText(m_reader, m_hits.must_rewrite);
  }

  void Process(const Element& element, SearchedSheet& sheet) {
    switch (element.GetType()) {
      case Element::e_marked_content_begin:
        m_hits.must_rewrite |= IsInTag(element, m_matchers);
        return BeginSequence(element.GetMCPropertyDict(), sheet);
      case Element::e_marked_content_end:
        if (!m_open_sequences.empty()) EndSequence();
        return;
      case Element::e_marked_content_point:
        m_hits.must_rewrite |= IsInTag(element, m_matchers);
        return CountIn(element.GetMCPropertyDict());
      case Element::e_text:
        sheet.Add(element);
        if (element.GetGState()->GetTextRenderMode() == GState::e_invisible_text) {
          m_hidden_words.Add(element);
          m_has_invisible_text = true;
        }
        ++m_text_count;
        break;
      case Element::e_image:
      case Element::e_inline_image:
        if (Rect box; element.GetBBox(box)) {
          if (m_text_count == 0) {
            m_early_image_area += GetArea(box);
            break;
          }
          if (m_hits.late_images) box.Unite(*m_hits.late_images);
          m_hits.late_images = box;
        }
        break;
      case Element::e_form:
      case Element::e_shading:
        break;
      case Element::e_path:
        // One that only clips may be as large as the page.
        if (!element.IsFilled() && !element.IsStroked()) return;
        break;
      default:
        return;
    }
    // What is told of content stands for all of it.
    const auto is_told = [](const Sequence& sequence) { return sequence.is_told; };
    if (Rect box;
        std::any_of(m_open_sequences.begin(), m_open_sequences.end(), is_told) && element.GetBBox(box))
      m_hits.regions.push_back(box);
    if (element.GetType() != Element::e_text) sheet.AddGraphics(element);
    ForEachNested(m_reader, element, [&](const NestedContent& nested) { Enter(nested, sheet); });
  }

  void CountIn(const Obj* properties) {
    for (const LetterMatcher& matcher : m_matchers)
      if (IsInProperties(properties, {&matcher, 1})) m_hits.Count(matcher, 1);
  }

  void BeginSequence(const Obj* properties, SearchedSheet& sheet) {
    CountIn(properties);
    Sequence& sequence = m_open_sequences.emplace_back(Sequence{IsInTextOf(properties, m_matchers), {}});
    if (!properties || !properties->IsDict()) return;
    if (const Obj* const text = StructureTexts::FindText(*properties)) {
      sheet.BeginActualText(SearchedSheet::e_content, SDF::GetText(text));
      sequence.sheets[SearchedSheet::e_content] = &sheet;
    }
    if (const StructureTexts::Entry* const entry = FindStructure(properties->FindObj(SDF::e_MCID))) {
      sheet.BeginActualText(SearchedSheet::e_structure, entry->text, entry->element);
      sequence.sheets[SearchedSheet::e_structure] = &sheet;
    }
  }

  // The elements of a form may name the page alone.
  const StructureTexts::Entry* FindStructure(const Obj* mcid) const {
    const StructureTexts::Entry* entry = nullptr;
    if (!mp_structure || !SDF::AsNumber(mcid)) return entry;
    for (auto container = m_containers.rbegin(); container != m_containers.rend() && !entry; ++container)
      entry = mp_structure->Find(**container, SDF::GetInteger(mcid));
    return entry;
  }

  void EndSequence() {
    for (const auto teller : {SearchedSheet::e_content, SearchedSheet::e_structure})
      if (SearchedSheet* const sheet = m_open_sequences.back().sheets[teller]) sheet->EndActualText(teller);
    m_open_sequences.pop_back();
  }

  // What is drawn again in the same place tells nothing new.
  void Enter(const NestedContent& nested, SearchedSheet& sheet) {
    const Obj* const content = nested.GetStream().GetDirect();
    m_drawn.insert(content);
    if (m_plain_glyphs.contains(content)) return;
    const Matrix2D m = nested.GetMatrix();
    if (!m_entered.emplace(content, m.m_a, m.m_b, m.m_c, m.m_d, m.m_h, m.m_v).second) return;
    SearchCode(content);
    SearchNames(content->FindObj(SDF::e_Resources));
    m_allowance.Read(nested, [&] {
      if (nested.GetKind() == NestedContent::e_form) {
        m_containers.push_back(content);
        ReadLevel(sheet);
        return m_containers.pop_back();
      }
      if (nested.GetKind() == NestedContent::e_glyph) return ReadGlyph(content);
      SearchSheet(/*is_page=*/false);
    });
  }

  // The text of glyphs has a sheet of its own, since it lies where that of their font is.
  void ReadGlyph(const Obj* procedure) {
    const std::size_t text_count = m_text_count;
    if (!m_glyph_texts) m_glyph_texts.emplace();
    ReadLevel(*m_glyph_texts);
    if (m_text_count == text_count) m_plain_glyphs.insert(procedure);
  }

  const LetterMatchers m_matchers;
  StreamSet& m_drawn;
  const bool m_skips_damage;
  ElementReader m_reader;
  ContentHits m_hits;
  NestedAllowance m_allowance;
  // Whether what fails now is a loss of text.
  bool m_must_fail = false;
  std::size_t m_text_count = 0;
  bool m_has_invisible_text = false;
  // Of the images before any text.
  double m_early_image_area = 0;
  HiddenWords m_hidden_words;
  std::optional<SearchedSheet> m_glyph_texts;
  // The procedures without text, which are nearly all.
  StreamSet m_plain_glyphs;
  // Streams and resources in which nothing more is to be found than content draws.
  StreamSet m_checked;
  std::set<std::tuple<const Obj*, double, double, double, double, double, double>> m_entered;
  std::vector<Sequence> m_open_sequences;
  // Null where the structure doesn't matter.
  const StructureTexts* mp_structure = nullptr;
  // The page, and the forms that are open.
  std::vector<const Obj*> m_containers;
};

// Some scans lie over their text instead of under it.
void FitRegionsToScan(const Page& page, ContentHits& hits) {
  const auto may_be_hidden = [&](const Rect& region) {
    return Rect().IntersectRect(*hits.late_images, region);
  };
  if (!hits.late_images || std::none_of(hits.regions.begin(), hits.regions.end(), may_be_hidden)) return;
  HiddenWords words;
  ElementReader reader;
  reader.Begin(page);
  while (const Element* const element = NextSkippingErrors(reader)) {
    const Element::Type type = element->GetType();
    if (type == Element::e_text) words.Add(*element);
    if (Rect box; (type == Element::e_image || type == Element::e_inline_image) && element->GetBBox(box))
      words.Cover(box);
  }
  words.RemoveUncovered();
  words.Fit(hits.regions);
}

}  // namespace

bool IsInResourceNames(const Obj* resources, LetterMatchers matchers) {
  std::string names;
  for (const SDF::StdName category : s_resource_categories) {
    const Obj* const dict = FindResourceCategory(resources, category);
    if (!dict) continue;
    for (auto entry = dict->DictBegin(); entry != dict->DictEnd(); ++entry)
      (names += entry.Key().GetName()) += s_end;
  }
  return IsAnyIn(UString(names, UString::e_winansi).Units(), matchers, s_least_length);
}

bool IsInTag(const Element& content, LetterMatchers matchers) {
  const Obj* const tag = content.GetMCTag();
  return tag && tag->IsName() && !SDF::StdNameTable::Find(tag->GetName()) &&
         IsAnyIn(UString(ToValidUTF8(tag->GetName()), UString::e_utf8).Units(), matchers, s_least_length);
}

ContentHits SearchPage(const Page& page, const StructureTexts& structure, LetterMatchers matchers,
                       StreamSet& drawn) {
  ContentSearch search(matchers, drawn);
  search.SetStructure(structure, *page.GetSDFObj());
  search.SearchCode(page.GetSDFObj()->FindObj(SDF::e_Contents));
  search.SearchNames(FindResources(*page.GetSDFObj()));
  BeginWithAllText(search.GetReader(), page);
  ContentHits hits = search.Run();
  hits.is_picture = search.IsPicture(page);
  FitRegionsToScan(page, hits);
  return hits;
}

ContentHits SearchStream(Obj& stream, const Obj* page, LetterMatchers matchers, StreamSet& drawn) {
  ContentSearch search(matchers, drawn);
  search.SearchCode(&stream);
  search.SearchNames(stream.FindObj(SDF::e_Resources));
  search.GetReader().Begin(&stream, page ? FindResources(*page) : nullptr);
  return search.Run();
}

bool IsInUnseen(Obj& content, Obj* resources, LetterMatchers matchers) {
  StreamSet drawn;
  ContentSearch search(matchers, drawn, /*skips_damage=*/true);
  const bool has_begun = SDF::SkipDamage([&] {
    content.IsStream() ? search.GetReader().Begin(&content, resources)
                       : search.GetReader().Begin(Page(&content));
  });
  return has_begun && search.Run().count > 0;
}

void BeginWithAllText(ElementReader& reader, const Page& page) {
  const Obj* const contents = page.GetContents();
  FLX_CHECK(!contents || contents->IsStream() || contents->IsArray(), "Bad page");
  reader.Begin(page);
}

Element* NextWithAllText(ElementReader& reader, bool& is_damaged) {
  // So many in a row are no content any more, and exceptions are slow.
  constexpr int max_failures = 1000;
  Element* element = nullptr;
  const auto read = [&] {
    while (true) {
      try {
        element = reader.Next();
        return;
      } catch (const MissingResourceException&) {
      }
    }
  };
  for (int failures = 0; failures < max_failures; ++failures) {
    if (SDF::SkipDamage(read)) return element;
    is_damaged = true;
  }
  return nullptr;
}

bool IsInProperties(const Obj* properties, LetterMatchers matchers) {
  if (IsInTextOf(properties, matchers)) return true;
  // Named ones are objects of the document.
  if (!properties || !properties->IsDict() || properties->GetDoc()) return false;
  for (auto entry = properties->DictBegin(); entry != properties->DictEnd(); ++entry)
    if (IsAnyIn(SDF::GetText(entry.Value()).Units(), matchers)) return true;
  return false;
}

}  // namespace flx::PDF
