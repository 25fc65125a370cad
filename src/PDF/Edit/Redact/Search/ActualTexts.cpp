/*
 * Finds matches that run partly through a replacement text and partly through plain characters or
 * another such text. Begin, AddGraphics and End must come in the order of the content and leave
 * one entry for each outermost sequence. Find maps characters to entries by their offsets, puts
 * each entry's text in place of its glyphs and runs the matcher over the result. Every unit keeps
 * its source, which leads a match back to glyph indexes and picture boxes.
 */
#include "PDF/Edit/Redact/Search/ActualTexts.h"

#include <algorithm>
#include <limits>

#include "PDF/Content/Element.h"
#include "PDF/Edit/Redact/Search/SearchedSheet.h"
#include "PDF/Text/Search/ContentIndex.h"

namespace flx::PDF {

// A text with each /ActualText in its place.
class ActualTexts::Reading {
public:
  // An index of the text, or else an entry.
  struct Source {
    std::uint32_t character;
    EntryIndex entry;
  };

  void AddCharacter(char16_t unit, LetterDistance distance, std::uint32_t index) {
    text += unit;
    distances.push_back(distance);
    sources.push_back({index, std::nullopt});
  }
  // The new units name the entry, so their character index of 0 isn't used. After 5 units, the
  // entry "ab" makes 7, and its first distance is at 7 - 2 = 5.
  void AddEntry(const Entry& entry, std::size_t index, bool has_glyphs) {
    text += entry.text;
    distances.resize(text.size(), s_unknown_distance);
    sources.resize(text.size(), {0, index});
    // The gap before it is its own when it stands for a picture or a blank.
    if (!has_glyphs && !entry.text.empty()) distances[text.size() - entry.text.size()] = 0;
  }

  std::u16string text;
  std::vector<LetterDistance> distances;
  std::vector<Source> sources;
};

void ActualTexts::Begin(const UString& text, std::uint32_t position, const SDF::Obj* owner) {
  if (m_depth++ > 0) return;
  const std::size_t index = m_entries.size();
  // If entries 2 and 5 share an owner, try_emplace keeps 2: entry 5 gets an empty text and `first`
  // 2, so the text is read once.
  const std::size_t first = owner ? m_owners.try_emplace(owner, index).first->second : index;
  m_entries.push_back({first == index ? text.Units() : std::u16string(), position, position, {}, first});
}

void ActualTexts::End(std::uint32_t position) {
  // Nested sequences have pushed nothing, so the last entry is still the open one.
  if (--m_depth == 0) m_entries.back().end = position;
}

void ActualTexts::AddGraphics(const Element& element) {
  if (Rect box; m_depth > 0 && element.GetBBox(box)) m_entries.back().pictures.push_back(box);
}

// For each character, the entry that stands for it.
std::vector<ActualTexts::EntryIndex> ActualTexts::FindOwners(const TextExtractorData& text) const {
  const std::span<const std::uint32_t> offsets = text.GetContentOffsets();
  std::vector<EntryIndex> owners(offsets.size());
  for (std::size_t i = 0; i < owners.size(); ++i) {
    // Needs entries sorted by their ends. The end is exclusive: one from 10 to 12 owns offsets 10
    // and 11, one from 10 to 10 owns nothing.
    const auto entry = std::partition_point(m_entries.begin(), m_entries.end(),
                                            [&](const Entry& one) { return one.end <= offsets[i]; });
    if (entry != m_entries.end() && entry->start <= offsets[i]) owners[i] = entry - m_entries.begin();
  }
  // A separator between two characters of one entry is replaced with them, or it would be left
  // over in the reading.
  for (std::size_t i = 1; i + 1 < owners.size(); ++i)
    if (IsSeparatorOffset(offsets[i]) && owners[i - 1] == owners[i + 1]) owners[i] = owners[i - 1];
  return owners;
}

std::vector<ActualTexts::Hit> ActualTexts::Find(const ContentIndex& index, const OrderedText& ordered,
                                                const std::set<std::uint32_t>& known,
                                                const LetterMatcher& matcher) const {
  const std::u16string& text = index.GetText().GetText();
  const std::vector<EntryIndex> owners = FindOwners(index.GetText());
  std::vector<LetterMatcher::Hit> glyphs(m_entries.size());
  for (std::uint32_t i = 0; i < owners.size(); ++i)
    if (owners[i]) glyphs[*owners[i]].push_back(i);

  // An entry is read at its first glyph. One without any comes before the next glyph of the content.
  std::multimap<std::size_t, std::size_t> places;
  for (std::size_t entry = 0; entry < m_entries.size(); ++entry) {
    const auto next = index.FindChars(m_entries[entry].end, std::numeric_limits<std::int64_t>::max());
    places.emplace(!glyphs[entry].empty() ? glyphs[entry].front()
                   : next.empty()         ? text.size()
                                          : next.front(),
                   entry);
  }
  Reading reading;
  const auto add_entries = [&](std::size_t place) {
    const auto [first, end] = places.equal_range(place);
    for (auto entry = first; entry != end; ++entry)
      reading.AddEntry(m_entries[entry->second], entry->second, !glyphs[entry->second].empty());
  };
  EntryIndex last_owner;
  for (std::size_t i = 0; i < ordered.units.size(); ++i) {
    const std::uint32_t source = ordered.sources[i];
    // A gap has the source of the character behind it.
    const bool is_gap = i + 1 < ordered.units.size() && ordered.sources[i + 1] == source;
    if (!is_gap) add_entries(source);
    // Glyphs of an entry are dropped, since its text is already in. The gap before them stays only
    // where the owner changes, which keeps the text ahead apart from the entry.
    if (!owners[source] || (is_gap && owners[source] != last_owner))
      reading.AddCharacter(ordered.units[i], ordered.distances[i], source);
    last_owner = owners[source];
  }
  add_entries(text.size());

  std::vector<Hit> hits;
  for (const LetterMatcher::Hit& found : matcher.Find(reading.text, reading.distances)) {
    std::set<std::uint32_t> characters;
    std::set<EntryIndex> parts;
    Hit hit;
    for (const std::uint32_t unit : found) {
      const auto& [character, entry] = reading.sources[unit];
      if (!entry) characters.insert(character);
      if (!parts.insert(entry).second || !entry) continue;
      // One matched letter takes in all glyphs and pictures of each part that shares the text. No
      // part comes before the entry that has it.
      for (std::size_t part = *entry; part < m_entries.size(); ++part) {
        if (m_entries[part].first != *entry) continue;
        characters.insert(glyphs[part].begin(), glyphs[part].end());
        const std::vector<Rect>& pictures = m_entries[part].pictures;
        hit.pictures.insert(hit.pictures.end(), pictures.begin(), pictures.end());
      }
    }
    // An empty set counts as known, so a hit without glyphs is kept only if it has pictures.
    const bool is_known = std::includes(known.begin(), known.end(), characters.begin(), characters.end());
    if (parts.size() == 1 || (is_known && hit.pictures.empty())) continue;
    hit.glyphs.assign(characters.begin(), characters.end());
    hits.push_back(std::move(hit));
  }
  return hits;
}

}  // namespace flx::PDF
