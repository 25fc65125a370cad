/*
 * Reads and changes the list of streams that make up a page's content. New content over the page
 * must not inherit the state that the page's own content leaves, so that is first enclosed in
 * marked streams of "q" and "Q", and the overlay is marked as well. RemovePageContent relies on
 * these marks to take the enclosure away with the last overlay. Each change collects the streams,
 * edits the list and stores it again.
 */
#include "PDF/Content/Write/PageContents.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "PDF/Content/Syntax/ContentTokens.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// The keys of the streams that save and restore the state around a page's own content, and of those over it.
constexpr SDF::StdName s_save_key = SDF::e_private_q;
constexpr SDF::StdName s_restore_key = SDF::e_private_Q;
constexpr SDF::StdName s_overlay_key = SDF::e_private_qQ;

using Streams = std::vector<Obj*>;

// A single stream becomes the value itself, without an array. An empty list would leave an empty
// array, so RemovePageContent handles that case before it calls this.
void SetContentStreams(Obj& page, const Streams& streams) {
  if (streams.size() == 1) {
    SDF::PutValue(page, SDF::e_Contents, streams[0]);
    return;
  }
  Obj* const array = page.PutArray(SDF::e_Contents);
  for (Obj* const stream : streams) SDF::InsertValue(*array, array->Size(), stream);
}

bool IsWrapped(const Streams& streams) {
  // Four is the least: the saves, one own stream, the restore and an overlay. Once something is
  // added behind, the saves no longer come first, and the next overlay encloses everything anew.
  return streams.size() >= 4 && streams.front()->FindObj(s_save_key) &&
         streams.back()->FindObj(s_overlay_key);
}

Imbalance CountImbalance(const Streams& streams) {
  Imbalance count;
  for (const Obj* const stream : streams) {
    // The count runs on across the streams, as one may restore what another saved. "Q q q Q" gives
    // one surplus restore and one open save.
    ForEachKeyword(*stream, [&](std::string_view keyword) {
      if (keyword == "q") ++count.open_saves;
      if (keyword != "Q") return;
      if (count.open_saves > 0) {
        --count.open_saves;
      } else {
        ++count.surplus_restores;
      }
    });
  }
  return count;
}

std::vector<std::uint8_t> Repeat(std::string_view text, std::size_t count) {
  std::vector<std::uint8_t> bytes;
  for (std::size_t i = 0; i < count; ++i) bytes.insert(bytes.end(), text.begin(), text.end());
  return bytes;
}

Obj* Mark(Obj* stream, SDF::StdName key) {
  stream->PutBool(key, true);
  return stream;
}

Obj* CreateRestores(SDF::SDFDoc& doc, std::size_t count) {
  return Mark(doc.CreateIndirectStream(Repeat(" Q ", count)), s_restore_key);
}

// Returns how many states are still saved behind the streams.
std::size_t Wrap(SDF::SDFDoc& doc, Streams& streams) {
  const Imbalance imbalance = CountImbalance(streams);
  // Each surplus "Q" of the page uses up one "q", and one more is left for the closing stream.
  // With "Q q q" inside, two saves go in front, the depth behind the "Q" is 1, and the two open
  // saves remain.
  streams.insert(streams.begin(),
                 Mark(doc.CreateIndirectStream(Repeat(" q ", imbalance.surplus_restores + 1)), s_save_key));
  streams.push_back(CreateRestores(doc, 1));
  return imbalance.open_saves;
}

}  // namespace

Streams GetPageContentStreams(const Obj& page) {
  Obj* const contents = page.FindObj(SDF::e_Contents);
  if (contents && contents->IsStream()) return {contents};
  Streams streams;
  for (std::size_t i = 0; contents && contents->IsArray() && i < contents->Size(); ++i) {
    // Entries that aren't streams are skipped, so the list may be shorter than the array, and
    // storing it again drops them.
    if (contents->GetAt(i)->IsStream()) streams.push_back(contents->GetAt(i));
  }
  return streams;
}

Imbalance CountPageImbalance(const Obj& page) { return CountImbalance(GetPageContentStreams(page)); }

Obj* ReplacePageContent(Obj& page, std::span<const std::uint8_t> content,
                        std::unique_ptr<Filters::Filter> encoder) {
  Obj* const stream = page.GetDoc()->CreateIndirectStream(content, std::move(encoder));
  SetContentStreams(page, {stream});
  return stream;
}

void RemovePageContent(Obj& page, const std::function<bool(const Obj&)>& must_go) {
  Streams streams = GetPageContentStreams(page);
  std::erase_if(streams, [&](const Obj* stream) { return must_go(*stream); });
  const auto overlay = std::find_if(streams.begin(), streams.end(),
                                    [](const Obj* stream) { return stream->FindObj(s_overlay_key); });
  // Without an overlay nothing needs the enclosure, so its streams go too.
  if (overlay == streams.end()) {
    std::erase_if(streams, [](const Obj* stream) {
      return stream->FindObj(s_save_key) || stream->FindObj(s_restore_key);
    });
  } else if (const std::size_t open_saves = CountImbalance(streams).open_saves) {
    // The overlay that restored them has gone.
    streams.insert(overlay, CreateRestores(*page.GetDoc(), open_saves));
  }
  // A page left without content loses the key instead of keeping an empty array.
  if (streams.empty()) return page.Erase(SDF::e_Contents);
  SetContentStreams(page, streams);
}

// The new stream comes first, so whatever state it leaves carries over into the content that
// follows.
Obj* AddPageContentBehind(Obj& page, std::span<const std::uint8_t> content,
                          std::unique_ptr<Filters::Filter> encoder) {
  Streams streams = GetPageContentStreams(page);
  streams.insert(streams.begin(), page.GetDoc()->CreateIndirectStream(content, std::move(encoder)));
  SetContentStreams(page, streams);
  return streams.front();
}

Obj* AddPageContentOver(Obj& page, std::span<const std::uint8_t> content,
                        std::unique_ptr<Filters::Filter> encoder) {
  Streams streams = GetPageContentStreams(page);
  if (streams.empty()) return ReplacePageContent(page, content, std::move(encoder));
  SDF::SDFDoc& doc = *page.GetDoc();
  // Wrap changes the list before the overlay joins it. The saves that it reports open are restored
  // at the head of the overlay's own data. On an enclosed page a further overlay goes on in the
  // state that the last one left.
  std::vector<std::uint8_t> overlay = Repeat(" Q\r", IsWrapped(streams) ? 0 : Wrap(doc, streams));
  overlay.insert(overlay.end(), content.begin(), content.end());
  streams.push_back(Mark(doc.CreateIndirectStream(overlay, std::move(encoder)), s_overlay_key));
  SetContentStreams(page, streams);
  return streams.back();
}

}  // namespace flx::PDF
