#include "PDF/Pages/PageLabel.h"

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <string_view>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Text/NumberText.h"
#include "PDF/Pages/Catalog.h"
#include "PDF/Pages/Page.h"
#include "PDF/Pages/PageLabelShift.h"
#include "SDF/Array.h"
#include "SDF/Document/NameTree.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

constexpr const char* s_styles[] = {"D", "R", "r", "A", "a"};

// The label in force at a 0-based page index. Keys are such indexes too.
struct Range {
  Obj* label = nullptr;
  std::int32_t first_key = -1;
  std::optional<std::int32_t> next_key;
};

Range FindRangeInOrder(Obj* tree, std::int32_t page_index) {
  Range range;
  SDF::NumberTree labels(tree);
  for (SDF::NumberTreeIterator itr = labels.GetIterator(); itr.HasNext(); itr.Next()) {
    const std::int32_t key = SDF::GetInteger(itr.Key());
    if (key > page_index) {
      range.next_key = key;
      break;
    }
    range = {itr.Value(), key, {}};
  }
  return range;
}

// How many entries from the start on have a key up to the page.
template <class GetKey>
std::size_t CountUpTo(std::size_t size, std::int32_t page_index, const GetKey& get_key) {
  std::size_t first = 0;
  while (first < size) {
    const std::size_t middle = first + (size - first) / 2;
    if (get_key(middle) <= page_index) {
      first = middle + 1;
    } else {
      size = middle;
    }
  }
  return first;
}

// Some files label each page on its own, so this goes down by the limits. None where the tree is odd.
std::optional<Range> FindRangeByLimits(const Obj* node, std::int32_t page_index) {
  constexpr int max_depth = 32;
  Range range;
  for (int depth = 0; depth < max_depth; ++depth) {
    if (const Obj* const kids = node->FindObj(SDF::e_Kids)) {
      const auto get_first_key = [kids](std::size_t i) {
        return SDF::GetInteger(kids->GetAt(i)->Get(SDF::e_Limits).Value()->GetAt(0));
      };
      const std::size_t next = CountUpTo(kids->Size(), page_index, get_first_key);
      if (next == 0) return std::nullopt;
      if (next < kids->Size()) range.next_key = get_first_key(next);
      node = kids->GetAt(next - 1);
      continue;
    }
    const Obj* const entries = node->FindObj(SDF::e_Nums);
    if (!entries || entries->Size() % 2 != 0) return std::nullopt;
    const auto get_key = [entries](std::size_t i) { return SDF::GetInteger(entries->GetAt(2 * i)); };
    const std::size_t next = CountUpTo(entries->Size() / 2, page_index, get_key);
    if (next == 0) return std::nullopt;
    if (next < entries->Size() / 2) range.next_key = get_key(next);
    range.first_key = get_key(next - 1);
    range.label = entries->GetAt(2 * next - 1);
    return range.label->IsDict() ? std::optional(range) : std::nullopt;
  }
  return std::nullopt;
}

Range FindRange(Obj* tree, std::int32_t page_index) {
  try {
    if (const std::optional<Range> range = FindRangeByLimits(tree, page_index)) return *range;
  } catch (const Common::Exception&) {
    // Limits may be missing where keys aren't.
  }
  return FindRangeInOrder(tree, page_index);
}

bool HasPage(const SDF::SDFDoc& doc, std::int32_t page_number) {
  return page_number >= 1 && static_cast<std::uint32_t>(page_number) <= IMPL_FLX_PDFDocGetPageCount(doc);
}

}  // namespace

PageLabel PageLabel::Create(SDF::SDFDoc& doc, Style style, const UString& prefix, std::int32_t start) {
  PageLabel label(doc.CreateIndirectDict(), -1, -1);
  label.SetStyle(style);
  label.SetPrefix(prefix);
  label.SetStart(start);
  return label;
}

bool PageLabel::IsValid() const { return SDF::Exists(mp_label) && mp_label->IsDict(); }

PageLabel::Style PageLabel::GetStyle() const {
  const Obj* const style = IsValid() ? mp_label->FindObj(SDF::e_S) : nullptr;
  if (!style || !style->IsName()) return e_none;
  const auto found = std::find(std::begin(s_styles), std::end(s_styles), std::string_view(style->GetName()));
  return static_cast<Style>(found - std::begin(s_styles));
}

void PageLabel::SetStyle(Style style) {
  if (style < e_none) {
    SDF::Require(mp_label).PutName(SDF::e_S, s_styles[style]);
  } else {
    SDF::Require(mp_label).Erase(SDF::e_S);
  }
}

UString PageLabel::GetPrefix() const {
  return SDF::GetText(IsValid() ? mp_label->FindObj(SDF::e_P) : nullptr);
}

void PageLabel::SetPrefix(const UString& prefix) {
  if (prefix.IsEmpty()) {
    SDF::Require(mp_label).Erase(SDF::e_P);
  } else {
    SDF::Require(mp_label).PutText(SDF::e_P, prefix);
  }
}

std::int32_t PageLabel::GetStart() const {
  const Obj* const start = IsValid() ? mp_label->FindObj(SDF::e_St) : nullptr;
  return start && start->IsNumber() ? SDF::GetInteger(start) : 1;
}

void PageLabel::SetStart(std::int32_t start) {
  if (start < 2) {
    SDF::Require(mp_label).Erase(SDF::e_St);
  } else {
    SDF::Require(mp_label).PutNumber(SDF::e_St, start);
  }
}

UString PageLabel::GetLabelTitle(std::int32_t page_number) const {
  if (!IsValid() || m_first_page < 1) return {};
  const std::int64_t number = std::int64_t{GetStart()} + page_number - m_first_page;
  const Style style = GetStyle();
  std::string text;
  if (style == e_decimal) {
    text = std::to_string(number);
  } else if (number > 0) {
    const auto spelt_number = static_cast<std::uint32_t>(number);
    if (style == e_roman_uppercase) text = Common::ToRomanUpper(spelt_number);
    if (style == e_roman_lowercase) text = Common::ToRomanLower(spelt_number);
    if (style == e_alphabetic_uppercase) text = Common::ToUpperLetters(spelt_number);
    if (style == e_alphabetic_lowercase) text = Common::ToLowerLetters(spelt_number);
  }
  return GetPrefix() + UString(text, UString::e_bytes);
}

PageLabel IMPL_FLX_PDFDocGetPageLabel(const SDF::SDFDoc& doc, std::int32_t page_number) {
  Obj* const labels = doc.GetRoot()->FindObj(SDF::e_PageLabels);
  if (!labels || !HasPage(doc, page_number)) return {};
  const Range range = FindRange(labels, page_number - 1);
  return {range.label, range.label ? range.first_key + 1 : 0, range.next_key.value_or(-1)};
}

void IMPL_FLX_PDFDocSetPageLabel(SDF::SDFDoc& doc, std::int32_t page_number, Obj* label) {
  if (!HasPage(doc, page_number) || !SDF::Exists(label)) return;
  // The label may stand in this very tree already.
  Obj* reference = SDF::GetReference(label);
  if (!reference) reference = doc.AddObj(label->GetOwner() ? label->Clone() : label);
  Obj* labels = doc.GetRoot()->FindObj(SDF::e_PageLabels);
  if (!labels) {
    labels = doc.CreateIndirectDict();
    doc.GetRoot()->Put(SDF::e_PageLabels, labels);
    if (page_number > 1) {
      Obj* const default_label = doc.CreateIndirectDict();
      default_label->PutName(SDF::e_S, "D");
      SDF::NumberTree(labels).Put(0, default_label);
    }
  }
  SDF::NumberTree(labels).Put(page_number - 1, reference);
}

void IMPL_FLX_PDFDocRemovePageLabel(SDF::SDFDoc& doc, std::int32_t page_number) {
  const PageLabel label = IMPL_FLX_PDFDocGetPageLabel(doc, page_number);
  if (!label.IsValid() || label.GetFirstPage() < 1) return;
  SDF::NumberTree labels(doc.GetRoot()->FindObj(SDF::e_PageLabels));
  SDF::NumberTreeIterator itr = labels.Find(label.GetFirstPage() - 1);
  labels.Erase(itr);
  if (!labels.GetIterator().HasNext()) doc.GetRoot()->Erase(SDF::e_PageLabels);
}

namespace {

// The labels by the indexes of the first pages that they hold for.
using LabelMap = std::map<std::int32_t, Obj*>;

// Empty for a tree that can't be read, which then stays as it is.
LabelMap ReadLabels(const SDF::SDFDoc& doc) {
  try {
    LabelMap labels;
    const SDF::NumberTree tree(SDF::FindDict(doc.GetRoot(), SDF::e_PageLabels));
    if (!tree.IsValid()) return labels;
    for (SDF::NumberTreeIterator itr = tree.GetIterator(); itr.HasNext(); itr.Next())
      labels.emplace(SDF::GetInteger(itr.Key()), itr.Value());
    return labels;
  } catch (const Common::Exception&) {
    return {};
  }
}

void WriteLabels(const SDF::SDFDoc& doc, const LabelMap& labels) {
  // The old entries may own some of the labels.
  SDF::OwnedValue entries(new SDF::Array);
  for (const auto& [key, label] : labels) {
    entries->PushBackNumber(key);
    SDF::InsertValue(*entries, entries->Size(), label);
  }
  Obj& tree = *doc.GetRoot()->FindObj(SDF::e_PageLabels);
  for (const SDF::StdName key : {SDF::e_Kids, SDF::e_Limits}) tree.Erase(key);
  tree.Put(SDF::e_Nums, entries.release());
}

// Goes on with the numbers of the range that the page is in, so that the page can begin one.
Obj* ContinueLabel(SDF::SDFDoc& doc, const LabelMap& labels, std::int32_t page_index) {
  const auto range = std::prev(labels.upper_bound(page_index));
  const PageLabel old(range->second, range->first + 1, -1);
  PageLabel label = PageLabel::Create(doc, old.GetStyle(), old.GetPrefix(), 1);
  label.SetStart(Common::SaturatedInteger<std::int32_t>(static_cast<double>(old.GetStart()) + page_index -
                                                        range->first));
  return label.GetSDFObj();
}

bool IsNumbered(const LabelMap& labels, std::int32_t page_index) {
  const auto next = labels.upper_bound(page_index);
  return next != labels.begin() && PageLabel(std::prev(next)->second, 1, -1).GetStyle() != PageLabel::e_none;
}

void RemoveLabel(SDF::SDFDoc& doc, LabelMap& labels, std::int32_t index, bool is_last_page) {
  if (!is_last_page && !labels.contains(index + 1) && IsNumbered(labels, index))
    labels[index + 1] = ContinueLabel(doc, labels, index + 1);
  // Later pages have the better claim on a place.
  for (auto label = labels.upper_bound(index); label != labels.end(); label = labels.erase(label))
    labels[label->first - 1] = label->second;
  if (is_last_page && index > 0) labels.erase(index);
}

}  // namespace

void MakeRoomInPageLabels(SDF::SDFDoc& doc, std::uint32_t page_number, std::int32_t new_page_count) {
  LabelMap old = ReadLabels(doc), labels;
  if (old.empty()) return;
  const auto index = static_cast<std::int32_t>(page_number) - 1;
  const bool splits_range = !old.contains(index) && IsNumbered(old, index);
  if (splits_range) old[index] = ContinueLabel(doc, old, index);
  for (const auto& [key, label] : old) labels.emplace(key < index ? key : key + new_page_count, label);
  // There is no number between two others, nor before the first.
  if (splits_range || (index == 0 && old.contains(0))) labels.emplace(index, doc.CreateIndirectDict());
  WriteLabels(doc, labels);
}

void RemoveFromPageLabels(SDF::SDFDoc& doc, std::span<const std::uint32_t> page_numbers) {
  LabelMap labels = ReadLabels(doc);
  if (labels.empty() || page_numbers.empty()) return;
  // 0 when it stays.
  std::uint32_t last_page = HasPage(doc, page_numbers.back() + 1) ? 0 : page_numbers.back();
  for (auto number = page_numbers.rbegin(); number != page_numbers.rend(); ++number) {
    const bool is_last_page = *number == last_page;
    RemoveLabel(doc, labels, static_cast<std::int32_t>(*number) - 1, is_last_page);
    if (is_last_page) --last_page;
  }
  WriteLabels(doc, labels);
}

}  // namespace flx::PDF
