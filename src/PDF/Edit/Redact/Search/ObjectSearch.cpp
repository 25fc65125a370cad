#include "PDF/Edit/Redact/Search/ObjectSearch.h"

#include <algorithm>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/NumberText.h"
#include "PDF/Base/ParentChain.h"
#include "PDF/Base/UnicodeSpace.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "PDF/Edit/Redact/Search/Markup.h"
#include "PDF/Forms/FieldTreeWalk.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/PDFDoc.h"
#include "SDF/Damage.h"
#include "SDF/Document/NameTree.h"
#include "SDF/SDFDoc.h"
#include "SDF/StdName.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

constexpr std::size_t s_max_text = 64 << 20;

enum EntryKind {
  e_text,
  e_markup,
  e_script,
  e_field_name,
  e_answer,
  e_looks,
  e_states,
  e_remark,
  e_target,
  e_no_text,
  e_neighbour
};

// What the entries of dictionaries hold. All others may have a text.
const struct {
  EntryKind kind;
  std::initializer_list<std::string_view> keys;
} s_entries[] = {
    // A text with tags, which say what a user may look for too.
    {e_markup, {"RC", "RV"}},
    {e_script, {"JS"}},
    // But who wrote it, in a comment.
    {e_field_name, {"T", "Fields"}},
    // Of a field: a text, a number, or the name of a button's state.
    {e_answer, {"V", "DV", "AS"}},
    // What draws the annotation, by the situation and then by the names of its states.
    {e_looks, {"AP"}},
    // Says something of content or of the dictionary, which can do without.
    {e_remark, {"ActualText", "Alt", "E", "NM"}},
    // Where a link leads.
    {e_target, {"A", "PA", "Dest"}},
    // Dates, styles, sums, and the glyph order of fonts.
    {e_no_text, {"M", "CreationDate", "ModDate", "DA", "DS", "ID", "CheckSum", "Registry", "Ordering"}},
    // Objects that don't belong to the dictionary.
    {e_neighbour, {"P", "Parent", "Kids", "Popup", "IRT", "EF", "Resources"}},
};

EntryKind GetKind(std::string_view key) {
  for (const auto& [kind, keys] : s_entries)
    if (std::find(keys.begin(), keys.end(), key) != keys.end()) return kind;
  return e_text;
}

// Of an entry in a dictionary of that kind. The name of a state may be any key.
EntryKind GetKind(std::string_view key, EntryKind dict_kind) {
  return dict_kind == e_looks ? e_states : dict_kind == e_states ? e_text : GetKind(key);
}

// As in addresses.
std::string ReplacePercentCodes(std::string_view text) {
  std::string plain;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const std::string digits(text.substr(i + 1, text[i] == '%' ? 2 : 0));
    char* end = nullptr;
    const long value = std::strtol(digits.c_str(), &end, 16);
    const bool is_code = digits.size() == 2 && end == digits.c_str() + 2;
    plain += is_code ? static_cast<char>(value) : text[i];
    i += is_code ? 2 : 0;
  }
  return plain;
}

// XML and attached texts don't say how they are encoded as PDF texts do.
UString DecodeText(const std::string& bytes) {
  if (bytes.starts_with("\xFE\xFF") || bytes.starts_with("\xFF\xFE")) return {bytes, UString::e_pdftext};
  try {
    return {bytes, UString::e_utf8};
  } catch (const Common::Exception&) {
    return {bytes, UString::e_winansi};
  }
}

// Compressed data soon have control characters.
bool IsPlainText(std::string_view bytes) {
  return bytes.starts_with("\xFE\xFF") || bytes.starts_with("\xFF\xFE") ||
         std::none_of(bytes.begin(), bytes.end(),
                      [](char c) { return (c >= 0 && c < '\t') || (c > '\r' && c < ' '); });
}

// --- The search

class ObjectSearch {
public:
  ObjectSearch(const PDFDoc& doc, LetterMatchers matchers, StreamSet drawn)
      : m_doc(doc), m_matchers(matchers), m_drawn(std::move(drawn)) {
    for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page)
      if (page->IsValid()) m_pages.insert(page->GetSDFObj()->GetDirect());
  }

  ObjectHits Run() {
    Obj* const form = acroforms::GetAcroForm(m_doc.GetSDFDoc());
    for (acroforms::FieldTreeWalk walk(SDF::FindArray(form, "Fields")); Obj* const field = walk.Next();
         walk.Enter())
      AddHolder(*field);
    VisitAll();
    SearchHolders();
    SearchUnseen();
    SearchNames();
    if (form && IsInForm(form->FindObj("XFA"))) m_hits.entries.emplace_back(form, "XFA");
    SearchStrings();
    SearchOtherNames();
    return std::move(m_hits);
  }

private:
  // --- Everything that will be saved

  // A value, or part of one that is an array.
  struct Value {
    Obj *obj, *dict;
    const char* key;
    // That of the dictionary itself.
    const char* dict_key;
  };

  void VisitAll() {
    std::vector<Value> waiting = {{m_doc.GetSDFDoc().GetTrailer(), nullptr, "", ""}};
    std::unordered_set<const Obj*> seen;
    // It has keys, and no text.
    if (const Obj* const encryption = SDF::FindDict(waiting.front().obj, "Encrypt"))
      seen.insert(encryption->GetDirect());
    while (!waiting.empty()) {
      const Value value = waiting.back();
      Obj* const obj = value.obj;
      waiting.pop_back();
      FLX_CHECK(!obj || !SDF::IsLost(*obj), "An object can't be read, and so not searched");
      if (!SDF::Exists(obj)) continue;
      if (obj->IsString() && obj->Size() > 0) m_strings.push_back(value);
      if (obj->IsName()) AddName(obj->GetName());
      if (!obj->IsContainer() || !seen.insert(obj->GetDirect()).second) continue;
      if (obj->IsArray()) {
        // Colours, in bytes.
        if (obj->Size() == 4 && SDF::IsNamed(obj->GetAt(0), "Indexed")) continue;
        for (std::size_t i = 0; i < obj->Size(); ++i)
          waiting.push_back({obj->GetAt(i), value.dict, value.key, value.dict_key});
        continue;
      }
      VisitDict(*obj);
      if (obj->IsStream() && GetKind(value.key) == e_script && IsInData(*obj))
        m_hits.others.insert("scripts");
      // What programs add of their own.
      if (obj->IsStream() && !IsStandard(value.key) && !obj->FindObj("Subtype") && !IsForm(*obj) &&
          !m_drawn.contains(obj->GetDirect()) && IsInData(*obj))
        m_hits.others.insert("the entry /" + std::string(value.key));
      // Those of destinations have a search of their own.
      const bool has_places = value.key == std::string_view("Dests");
      for (auto entry = obj->DictBegin(); entry != obj->DictEnd(); ++entry) {
        if (!has_places) AddName(entry.Key().GetName());
        waiting.push_back({entry.Value(), obj, entry.Key().GetName(), value.key});
      }
    }
  }

  static bool IsStandard(const char* name) {
    return SDF::StdNameTable::Holds(name) || SDF::StdNameTable::Find(name);
  }
  void AddName(const char* name) {
    if (!IsStandard(name)) m_names.insert(name);
  }

  // Fonts, inks, glyphs and styles have some, which other objects refer to.
  void SearchOtherNames() {
    constexpr std::size_t least_length = 3;
    const auto found = std::find_if(m_names.begin(), m_names.end(), [this](const std::string& name) {
      return IsInName(name.c_str(), least_length);
    });
    if (found != m_names.end()) m_hits.others.insert("names such as /" + *found);
  }

  // But for those that the searches above know.
  void SearchStrings() {
    for (const Value& string : m_strings) {
      const Obj& dict = *string.dict;
      const EntryKind kind = GetKind(string.key);
      if ((kind == e_no_text && !IsStructure(dict)) || m_named.contains(string.obj->GetDirect()) ||
          !IsInText(string.obj, kind == e_markup))
        continue;
      // Structure elements and their attributes can do without any text.
      if (kind == e_remark || IsStructure(dict) || (dict.FindObj("O") && dict.FindObj("O")->IsName())) {
        m_hits.entries.emplace_back(string.dict, string.key);
      } else {
        m_hits.others.insert(NamePlace(string));
      }
    }
  }

  // As users know it.
  static std::string NamePlace(const Value& string) {
    const std::string_view key = string.key, dict_key = string.dict_key;
    if (key == "JS") return "scripts";
    if (key == "Title" && string.dict->FindObj("Parent")) return "bookmarks";
    if (key == "Name" && SDF::IsNamed(string.dict->FindObj("Type"), "OCG")) return "the names of layers";
    if (dict_key == "Info") return "metadata";
    if (dict_key == "I") return "the titles of articles";
    if (dict_key == "Nums" && key == "P") return "page labels";
    return "the entry /" + std::string(key);
  }

  static bool IsStructure(const Obj& dict) { return dict.FindObj("S") && dict.FindObj("P"); }

  void VisitDict(Obj& dict) {
    if (const Obj* const metadata = SDF::FindStream(&dict, "Metadata");
        metadata && IsInMarkup(ReadStream(*metadata)))
      m_hits.others.insert("metadata");
    if (dict.IsStream()) {
      if (IsForm(dict)) m_contents.push_back({&dict, nullptr});
      return;
    }
    NoteContents(dict);
    if (IsHolder(dict)) return AddHolder(dict);
    if (Obj* const files = SDF::FindDict(&dict, "EF")) SearchAttachment(dict, *files);
    if (Obj* const data = dict.FindObj("PieceInfo"); data && IsInPrivateData(*data, 0))
      m_hits.entries.emplace_back(&dict, "PieceInfo");
  }

  // What a program keeps of its own.
  bool IsInPrivateData(const Obj& data, int depth) const {
    constexpr int max_depth = 8;
    if (!SDF::Exists(&data) || depth > max_depth) return false;
    if (data.IsString()) return IsInText(&data);
    if (data.IsStream() && IsInData(data)) return true;
    if (data.IsArray()) {
      for (std::size_t i = 0; i < data.Size(); ++i)
        if (IsInPrivateData(*data.GetAt(i), depth + 1)) return true;
    } else if (data.IsContainer()) {
      for (auto entry = data.DictBegin(); entry != data.DictEnd(); ++entry)
        if (IsInPrivateData(*entry.Value(), depth + 1)) return true;
    }
    return false;
  }

  void SearchAttachment(const Obj& spec, const Obj& files) {
    const UString name = SDF::GetText(spec.FindObj(spec.FindObj("UF") ? "UF" : "F"));
    bool has_hit = false, is_plain = true;
    for (const char* const key : {"F", "UF", "Desc"}) has_hit |= IsInText(spec.FindObj(key));
    for (auto entry = files.DictBegin(); !has_hit && entry != files.DictEnd(); ++entry) {
      if (!entry.Value()->IsStream()) continue;
      const std::string bytes = ReadStream(*entry.Value());
      has_hit = IsAnyIn(DecodeText(bytes).Units(), m_matchers);
      is_plain &= IsPlainText(bytes);
    }
    if (has_hit) m_hits.others.insert("the attachment " + name.ConvertToAscii());
    if (!has_hit && !is_plain) m_hits.unread_attachments.insert(name.ConvertToAscii());
  }

  // --- What pages don't show

  void NoteContents(Obj& dict) {
    const Obj* const contents = dict.FindObj("Contents");
    const bool is_page = contents && (contents->IsStream() || contents->IsArray());
    if (is_page && !m_pages.contains(dict.GetDirect())) m_contents.push_back({&dict, nullptr});
    const Obj* const glyphs = SDF::FindDict(&dict, "CharProcs");
    if (!glyphs) return;
    for (auto glyph = glyphs->DictBegin(); glyph != glyphs->DictEnd(); ++glyph)
      if (glyph.Value()->IsStream()) m_contents.push_back({glyph.Value(), SDF::FindDict(&dict, "Resources")});
  }

  void SearchUnseen() {
    for (const auto& [content, resources] : m_contents) {
      if (!m_drawn.contains(content->GetDirect()) && IsInUnseen(*content, resources, m_matchers))
        m_hits.unseen.push_back(content);
    }
  }

  // --- Names

  void SearchNames() {
    const Obj* const root = m_doc.GetSDFDoc().GetRoot();
    if (const Obj* const places = SDF::FindDict(root, "Dests")) {
      for (auto place = places->DictBegin(); place != places->DictEnd(); ++place)
        if (IsInName(place.Key().GetName())) m_hits.others.insert("the names of destinations");
    }
    if (Obj* const trees = SDF::FindDict(root, "Names")) {
      for (auto tree = trees->DictBegin(); tree != trees->DictEnd(); ++tree) SearchKeys(tree);
    }
  }

  void SearchKeys(const SDF::DictIterator& tree) {
    if (!tree.Value()->IsDict()) return;
    const std::string_view name = tree.Key().GetName();
    const char* const kind = name == "Dests"           ? "the names of destinations"
                             : name == "JavaScript"    ? "scripts"
                             : name == "EmbeddedFiles" ? "the names of attachments"
                                                       : "the names of templates and pictures";
    for (auto entry = SDF::NameTree(tree.Value()).GetIterator(); entry.HasNext(); entry.Next())
      if (IsInText(entry.Key())) m_hits.others.insert(kind);
  }

  // --- Annotations and fields

  static bool IsHolder(const Obj& dict) {
    return SDF::FindArray(&dict, "Rect") || dict.FindObj("FT") || SDF::IsNamed(dict.FindObj("Type"), "Annot");
  }

  // Fields that the form doesn't list are found from their widgets.
  void AddHolder(Obj& holder) {
    const bool is_comment = !IsWidget(holder) && !holder.FindObj("FT");
    const auto is_new = [&](Obj* node) {
      return node && (node == &holder || acroforms::IsFieldNode(*node)) &&
             m_known_holders.insert(node->GetDirect()).second;
    };
    for (ParentChain chain(&holder); is_new(chain.GetNode()); chain.MoveUp()) {
      m_holders.push_back(chain.GetNode());
      // They go with their annotation.
      ForEachAnnotAppearance(*chain.GetNode(),
                             [&](const Obj& stream) { m_drawn.insert(stream.GetDirect()); });
      // The /Parent of a popup is a note of its own.
      if (is_comment) break;
    }
  }

  static bool IsFieldOrWidget(const Obj& holder) {
    return IsWidget(holder) || holder.FindObj("FT") || holder.FindObj("Kids");
  }
  static bool IsWidget(const Obj& annot) { return SDF::IsNamed(annot.FindObj("Subtype"), "Widget"); }

  void SearchHolders() {
    std::unordered_set<const Obj*> marked;
    std::vector<Obj*> found;
    for (Obj* const holder : m_holders) {
      m_seen.clear();
      if (!IsInHolder(*holder)) continue;
      // A widget shows what its field says.
      Obj* const field = IsWidget(*holder) ? acroforms::FindFieldNode(holder) : nullptr;
      Obj* const whole = field ? field : holder;
      m_hits.holders.back().whole = whole;
      if (marked.insert(whole->GetDirect()).second) found.push_back(whole);
    }
    for (Obj* const one : found) {
      bool is_part = false;
      ParentChain chain(one);
      if (one->FindObj("T") || one->FindObj("FT")) {
        for (chain.MoveUp(); chain.GetNode() && !is_part; chain.MoveUp())
          is_part = chain.GetNode()->GetDirect() != one->GetDirect() &&
                    marked.contains(chain.GetNode()->GetDirect());
      }
      if (!is_part) m_hits.annotations.push_back(one);
    }
    for (Obj* const holder : m_holders)
      if (const Obj* const text = FindShownHit(*holder)) AddLooks(*holder, *text);
  }

  // A text with a hit that the appearance repeats. Null for none.
  const Obj* FindShownHit(Obj& annot) const {
    const auto find = [&](const Obj* value) {
      return value && m_shown_texts.contains(value->GetDirect()) ? value : nullptr;
    };
    if (SDF::IsNamed(annot.FindObj("Subtype"), "FreeText")) {
      const Obj* const text = find(annot.FindObj("Contents"));
      return text ? text : find(annot.FindObj("RC"));
    }
    Obj* field = &annot;
    return IsWidget(annot) ? find(acroforms::FindInheritableAttribute(field, "V")) : nullptr;
  }

  // A comb or the format of a number may hide the hit in what is drawn. Then all of that goes.
  void AddLooks(Obj& annot, const Obj& text) {
    const Rect everything(-1e5, -1e5, 1e5, 1e5);
    const std::u16string harmless_start = GetLettersBeforeHit(text);
    ForEachAnnotAppearance(annot, [&](Obj& stream) {
      // The box may be too small for the text, and cut it off before the hit.
      const auto drawn = m_drawn_letters.find(stream.GetDirect());
      if (drawn != m_drawn_letters.end() && !drawn->second.empty() &&
          harmless_start.starts_with(drawn->second))
        return;
      if (!std::exchange(m_streams[stream.GetDirect()], true))
        m_hits.appearances.push_back({&stream, SDF::FindDict(&annot, "P"), {everything}});
    });
  }

  std::u16string GetLettersBeforeHit(const Obj& value) const {
    const std::u16string text = acroforms::GetValueText(&value, s_max_text).Units();
    std::size_t start = text.size();
    for (const LetterMatcher& matcher : m_matchers)
      for (const LetterMatcher::Hit& hit : matcher.Find(text))
        start = std::min<std::size_t>(start, hit.front());
    return WithoutBlanks(text.substr(0, start));
  }
  static std::u16string WithoutBlanks(std::u16string text) {
    std::erase_if(text, IsUnicodeSpace);
    return text;
  }

  bool IsInHolder(Obj& holder) {
    mp_page = SDF::FindDict(&holder, "P");
    m_has_hit = false;
    HolderHit hit{&holder, /*whole=*/nullptr, IsInStampName(holder)};
    const bool is_link = SDF::IsNamed(holder.FindObj("Subtype"), "Link");
    for (auto entry = holder.DictBegin(); entry != holder.DictEnd(); ++entry) {
      const char* const key = entry.Key().GetName();
      const EntryKind kind = GetKind(key);
      const std::size_t count = hit.values.size();
      SearchValue(*entry.Value(), kind, holder, key, 0, hit.values);
      if (hit.values.size() == count) continue;
      const ValueHit::Kind hit_kind = hit.values.back().kind;
      if (hit_kind == ValueHit::e_text || hit_kind == ValueHit::e_markup)
        m_shown_texts.insert(entry.Value()->GetDirect());
      hit.must_go |= is_link && kind == e_target;
    }
    m_has_hit |= hit.must_go || !hit.values.empty();
    if (m_has_hit) m_hits.holders.push_back(std::move(hit));
    return m_has_hit;
  }

  // Viewers draw a stamp that has no appearance from its name.
  bool IsInStampName(const Obj& annot) const {
    const Obj* const name = annot.FindObj("Name");
    return SDF::IsNamed(annot.FindObj("Subtype"), "Stamp") && name && name->IsName() &&
           IsInName(name->GetName());
  }

  // Adds all that has the text, at any depth.
  void SearchValue(Obj& value, EntryKind kind, Obj& dict, const char* key, int depth,
                   std::vector<ValueHit>& hits) {
    constexpr int max_depth = 30;
    if (kind == e_neighbour || !SDF::Exists(&value)) return;
    const auto add_if = [&](bool has_text, ValueHit::Kind hit_kind) {
      if (has_text) hits.push_back({hit_kind, &dict, key, &value});
    };
    const bool is_markup = kind == e_markup;
    const bool is_name = kind == e_field_name && (depth > 0 || IsFieldOrWidget(dict));
    const ValueHit::Kind text_kind = is_markup          ? ValueHit::e_markup
                                     : kind == e_script ? ValueHit::e_script
                                     : is_name          ? ValueHit::e_field_name
                                                        : ValueHit::e_text;
    if (value.IsString()) {
      if (kind == e_no_text || !IsInText(&value, is_markup)) return;
      if (kind == e_remark) return static_cast<void>(m_hits.entries.emplace_back(&dict, key));
      return add_if(true, text_kind);
    }
    if (value.IsName()) return add_if(kind == e_answer && IsInName(value.GetName()), ValueHit::e_state);
    if (value.IsNumber() && kind == e_answer) {
      const double number = value.GetNumber();
      const std::string texts = Filters::NumberToText(number) + '\n' + Filters::NumberToPreciseText(number);
      return add_if(IsAnyIn(DecodeText(texts).Units(), m_matchers), text_kind);
    }
    if (!value.IsContainer() || depth > max_depth || !m_seen.insert(value.GetDirect()).second) return;
    if (value.IsStream()) {
      const bool has_hit = IsInStreamOf(value, is_markup);
      m_has_hit |= has_hit;
      return add_if(has_hit && !IsForm(value), text_kind);
    }
    if (value.IsArray()) {
      for (std::size_t i = 0; i < value.Size(); ++i)
        SearchValue(*value.GetAt(i), kind, dict, key, depth + 1, hits);
      return;
    }
    if (depth > 0 && kind != e_states &&
        (IsHolder(value) || value.FindObj("Kids") || value.FindObj("Parent")))
      return;
    const std::size_t count = hits.size();
    for (auto entry = value.DictBegin(); entry != value.DictEnd(); ++entry) {
      const char* const name = entry.Key().GetName();
      if (kind == e_states && IsInName(name)) hits.push_back({ValueHit::e_state, &value, name, nullptr});
      SearchValue(*entry.Value(), GetKind(name, kind), value, name, depth + 1, hits);
    }
    // It holds as a whole, or not at all.
    if (hits.size() == count || !value.FindObj("ByteRange")) return;
    hits.resize(count);
    add_if(true, ValueHit::e_signature);
  }

  bool IsInAppearance(Obj& stream) {
    ContentHits hits = SearchStream(stream, mp_page, m_matchers, m_drawn);
    FLX_CHECK(!hits.is_cut, "The data of an annotation or a field are damaged, and so can't be searched");
    m_drawn_letters[stream.GetDirect()] = WithoutBlanks(hits.text.in_layout.units);
    const bool has_hit = hits.count > 0 || (hits.must_rewrite && IsInData(stream));
    if (has_hit) m_hits.appearances.push_back({&stream, mp_page, std::move(hits.regions)});
    return has_hit;
  }

  bool IsInStreamOf(Obj& stream, bool is_markup) {
    const bool is_form = IsForm(stream);
    if (!is_form && stream.FindObj("Subtype")) return false;
    const auto [known, is_new] = m_streams.try_emplace(stream.GetDirect(), false);
    if (is_new) {
      known->second = is_form ? IsInAppearance(stream)
                              : IsInUnits(acroforms::GetValueText(&stream, s_max_text).Units(), is_markup);
    }
    return known->second;
  }

  // --- Texts

  bool IsInText(const Obj* value, bool is_markup = false) const {
    if (!value || !value->IsString() || value->Size() == 0) return false;
    const std::string_view bytes(reinterpret_cast<const char*>(value->GetBuffer()), value->Size());
    const bool has_codes = bytes.find('%') != bytes.npos;
    const bool has_hit = IsInUnits(SDF::GetText(value).Units(), is_markup) || IsBehindZeros(bytes) ||
                         (has_codes && IsAnyIn(DecodeText(ReplacePercentCodes(bytes)).Units(), m_matchers));
    if (has_hit) m_named.insert(value->GetDirect());
    return has_hit;
  }
  bool IsInData(const Obj& stream) const {
    return IsAnyIn(DecodeText(ReadStream(stream)).Units(), m_matchers);
  }
  bool IsInUnits(std::u16string_view text, bool is_markup = false) const {
    return (!is_markup && IsAnyIn(text, m_matchers)) ||
           ((is_markup || text.find_first_of(u"<&") != text.npos) && IsAnyIn(RemoveMarkup(text), m_matchers));
  }
  // The kit takes a zero for the end of a text. Others may go on.
  bool IsBehindZeros(std::string_view bytes) const {
    if (bytes.find('\0') == bytes.npos) return false;
    std::string others(bytes);
    std::erase(others, '\0');
    return IsAnyIn(UString(others, UString::e_winansi).Units(), m_matchers);
  }
  // The usual names of a button's states tell nothing.
  bool IsInName(const char* name, std::size_t least_length = 0) const {
    const std::string_view known = name;
    return known != "Off" && known != "On" && known != "Yes" &&
           IsAnyIn(DecodeText(name).Units(), m_matchers, least_length);
  }
  bool IsInMarkup(const std::string& xml) const {
    return IsAnyIn(RemoveMarkup(DecodeText(xml).Units()), m_matchers);
  }

  // A form in XML comes in one stream or in several.
  bool IsInForm(const Obj* xfa) const {
    if (!xfa) return false;
    std::string xml;
    if (xfa->IsStream()) xml = ReadStream(*xfa);
    if (xfa->IsString()) return IsInText(xfa);
    for (std::size_t i = 0; xfa->IsArray() && i < xfa->Size(); ++i)
      if (xfa->GetAt(i)->IsStream()) xml += ReadStream(*xfa->GetAt(i));
    return IsInMarkup(xml);
  }

  // Also a pattern.
  static bool IsForm(const Obj& stream) {
    return SDF::IsNamed(stream.FindObj("Subtype"), "Form") || stream.FindObj("BBox");
  }

  static std::string ReadStream(const Obj& stream) {
    std::string bytes;
    try {
      const auto data = stream.GetDecodedStream();
      Filters::FilterReader reader(*data);
      while (bytes.size() < s_max_text && reader.Peek() >= 0) bytes += static_cast<char>(reader.Get());
    } catch (const Common::BadAllocException&) {
      throw;
    } catch (const Common::Exception&) {
      // What came before the damage counts.
    }
    return bytes;
  }

  const PDFDoc& m_doc;
  const LetterMatchers m_matchers;
  ObjectHits m_hits;
  // By their dictionaries.
  StreamSet m_pages;
  // Forms, patterns and glyphs that something shows.
  StreamSet m_drawn;
  // Whatever else may have a text: each with the resources that it lacks.
  std::vector<std::pair<Obj*, Obj*>> m_contents;
  // Annotations and fields.
  std::vector<Obj*> m_holders;
  std::unordered_set<const Obj*> m_known_holders;
  // Of the current holder.
  std::unordered_set<const Obj*> m_seen;
  Obj* mp_page = nullptr;
  bool m_has_hit = false;
  std::unordered_map<const Obj*, bool> m_streams;
  // The values of these that have the text.
  std::unordered_set<const Obj*> m_shown_texts;
  // What the appearances draw.
  std::unordered_map<const Obj*, std::u16string> m_drawn_letters;
  std::vector<Value> m_strings;
  // But for those of the standard.
  std::set<std::string> m_names;
  // The strings with the text that a search knows.
  mutable std::unordered_set<const Obj*> m_named;
};

}  // namespace

ObjectHits SearchObjects(const PDFDoc& doc, LetterMatchers matchers, StreamSet drawn) {
  return ObjectSearch(doc, matchers, std::move(drawn)).Run();
}

}  // namespace flx::PDF
