// The command view: how an app drives the tiled engine. The engine's threads only post to the app's own,
// which keeps the tiles and paints its window from them.
#include <charconv>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <tuple>

#include "Commands.h"
#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/IO/WholeFile.h"
#include "Filters/Raster/PNGCompress.h"
#include "PDF/Lumora.h"
#include "PDF/View/Drawing/CanvasPainter.h"
#include "PDF/View/PDFViewImplTiled.h"

using flx::PDF::IntBox;
using flx::PDF::PageSelection;
using flx::PDF::PDFDoc;
using flx::PDF::Surface;
using flx::PDF::Tile;
using flx::PDF::TileId;
using flx::PDF::Download::DownloadEvent;

namespace {

// Stands in for the event loop of a user interface.
class EventLoop {
public:
  // From any thread.
  void Post(std::function<void()> event) {
    const std::lock_guard lock(m_mutex);
    m_events.push_back(std::move(event));
    m_posted.notify_one();
  }
  // Until the condition holds and no event is left.
  void RunUntil(const std::function<bool()>& is_done) {
    while (const std::function<void()> event = Take(!is_done())) event();
  }

private:
  // Blocks only when waits is set, so null means that the queue is empty and the caller's
  // condition already holds. RunUntil therefore still runs events that were waiting when the
  // condition came true.
  std::function<void()> Take(bool waits) {
    std::unique_lock lock(m_mutex);
    m_posted.wait(lock, [&] { return !waits || !m_events.empty(); });
    if (m_events.empty()) return nullptr;
    // The event is taken under the lock but runs after its release, so it may post others.
    std::function<void()> event = std::move(m_events.front());
    m_events.pop_front();
    return event;
  }

  std::mutex m_mutex;
  std::condition_variable m_posted;
  std::deque<std::function<void()>> m_events;
};

// Both boxes are in canvas coordinates, and only their common part is copied. With a tile at left
// 256 and a view that starts at x 300, copying starts at the tile's column 44 and the window's
// column 0.
void Paste(const Tile& tile, const IntBox& visible, const Surface& window) {
  const IntBox part =
      Intersection(visible, IntBox{0, 0, tile.width, tile.height}.Shifted(tile.left, tile.top));
  for (int y = part.y1; y < part.y2; ++y) {
    const std::size_t start = static_cast<std::size_t>(y - tile.top) * tile.width + (part.x1 - tile.left);
    std::copy_n(&tile.pixels[4 * start], 4 * part.Width(),
                window.Pixel(part.x1 - visible.x1, y - visible.y1));
  }
}

// Drops the fourth byte of each pixel and turns the other three around, since PNG wants red first.
// The rows are packed, so each takes 3 * width bytes.
void WritePNG(const std::string& path, const Surface& window) {
  flx::Filters::MemoryFilter rgb(std::uint64_t{3} * window.width * window.height, true);
  std::uint8_t* next = rgb.Begin();
  for (int y = 0; y < window.height; ++y) {
    for (int x = 0; x < window.width; ++x)
      next = std::reverse_copy(window.Pixel(x, y), window.Pixel(x, y) + 3, next);
  }
  flx::Filters::FilterReader rows(rgb);
  flx::Filters::WriteWholeFile(ToPath(path), [&](flx::Filters::FilterWriter& out) {
    flx::Filters::PNG::PNGCompress(out, rows, window.height, window.width, 3 * window.width, 2, 8);
  });
}

// The engine's callbacks get this object's address as their data and do nothing but post, so the
// object must stay where it is. The tiles, the match and the download flag are touched only in
// events and calls on the app's thread, and need no lock.
class Viewer {
public:
  explicit Viewer(bool is_facing) {
    m_view.SetTileCallbacks({OnTileReady, OnRemoveTiles, this});
    m_view.SetDownloadEventCallback(OnDownloadEvent, this);
    m_view.SetFindTextProc(OnSearchEnd, this);
    // No previews: only the final picture is wanted.
    m_view.SetupThumbnails(false, false, false);
    m_view.SetPagePresentationMode(is_facing ? flx::PDF::e_facing : flx::PDF::e_single_page);
    m_view.SetPageViewMode(flx::PDF::e_fit_page);
  }

  void OpenFile(const std::string& path, const Arguments& arguments) {
    m_view.SetDoc(m_doc.emplace(Open(path, arguments)));
  }

  // Returns as soon as the document can be shown. Its pages follow, those in sight first.
  void OpenURL(const std::string& url, const std::string& password) {
    m_url = url;
    m_view.OpenURLAsync(url.c_str(), password.c_str());
    // FollowDownload attaches the document in an event, which ends this wait. A failed download
    // throws from the same place, through RunUntil, to the caller.
    m_loop.RunUntil([this] { return m_view.GetDoc() != nullptr; });
  }

  void Show(int page, int width, int height, std::optional<double> zoom) {
    if (!m_view.SetCurrentPage(page)) throw std::runtime_error("There is no page " + std::to_string(page));
    m_view.OnSize(width, height, false);
    if (zoom) m_view.SetZoom(0, 0, *zoom, false);
  }

  void Find(const std::string& text) {
    // Pages that haven't arrived have no text.
    m_loop.RunUntil([this] { return m_doc || m_is_downloaded; });
    m_view.FindText(flx::UString(text, flx::UString::e_utf8), false, false, false, false);
    // OnSearchEnd stores the match without a look at its found flag. Whether there was one shows
    // when the view takes or refuses the selection.
    m_loop.RunUntil([this] { return m_match.has_value(); });
    if (!m_view.SetSelection(*m_match)) throw std::runtime_error("The text was not found");
  }

  // An app that stays open would call Refresh after each finished batch of tiles, and so have more drawn
  // ahead.
  void Paint(const Surface& window) {
    m_view.Refresh();
    // The wait also empties the queue, so tiles posted before the end of rendering are in their
    // grid when pasting starts.
    m_loop.RunUntil([this] { return m_view.IsFinishedRendering(true); });
    const flx::PDF::Rect scrolled = m_view.GetVisibleCanvasRect();
    const IntBox visible = window.Box().Shifted(static_cast<int>(scrolled.x1), static_cast<int>(scrolled.y1));
    // The last page of the spread in view is the key of its grid. Grids with other keys may still
    // be held and aren't pasted, and a missing one comes out empty.
    for (const auto& [id, tile] : m_grids[m_view.GetSpreadEndPage()]) Paste(tile, visible, window);
    // Inverting works on finished pixels, so it follows the tiles, which would otherwise cover it.
    for (const int page : m_view.GetVisiblePages()) {
      flx::PDF::InvertQuads(window, std::array{window.Box()}, m_view.GetSelection(page).quads,
                            m_view.GetPageToScreenMatrix(page));
    }
  }

private:
  static void OnTileReady(void* data, Tile tile) {
    Viewer& self = *static_cast<Viewer*>(data);
    // The tile moves into the event and from there into its grid. Its key and id are still intact
    // when they're read, as std::move itself moves nothing before the assignment runs. A tile that
    // comes again with the same id replaces the old one.
    self.m_loop.Post(
        [&self, tile = std::move(tile)]() mutable { self.m_grids[tile.key][tile.id] = std::move(tile); });
  }

  static void OnRemoveTiles(void* data, int key, TileId id, int /*preview_page*/) {
    Viewer& self = *static_cast<Viewer*>(data);
    // Removals go through the same queue as new tiles, so they apply in the order in which they
    // were posted.
    self.m_loop.Post([&self, key, id] {
      if (key == flx::PDF::s_all_grids) return self.m_grids.clear();
      if (id == flx::PDF::s_all_tiles) return self.m_grids[key].clear();
      self.m_grids[key].erase(id);
    });
  }

  static void OnSearchEnd(bool /*found*/, PageSelection match, void* data) {
    Viewer& self = *static_cast<Viewer*>(data);
    self.m_loop.Post([&self, match = std::move(match)] { self.m_match = match; });
  }

  static void OnDownloadEvent(DownloadEvent::Type type, PDFDoc* doc, std::uint32_t page,
                              std::uint32_t obj_num, const char* message, void* data) {
    Viewer& self = *static_cast<Viewer*>(data);
    // A null message becomes an empty text, since FollowDownload appends it to a string.
    const DownloadEvent event = {type, page, obj_num, message ? message : ""};
    self.m_loop.Post([&self, doc, event] { self.FollowDownload(doc, event); });
  }

  // Runs inside RunUntil, so an exception ends whichever wait is in progress. Event types without
  // a branch are ignored.
  void FollowDownload(PDFDoc* doc, const DownloadEvent& event) {
    if (event.type == DownloadEvent::e_failed) throw std::runtime_error(m_url + ": " + event.message);
    if (event.type == DownloadEvent::e_opened) {
      // The view keeps the document, as it wasn't asked to hand it over.
      std::ignore = m_view.AttachDownloadedDocument(doc);
    } else if (event.type == DownloadEvent::e_page) {
      m_view.OnPageDownloaded(doc, static_cast<int>(event.page), event.obj_num);
      m_view.Refresh();
    } else if (event.type == DownloadEvent::e_finished) {
      m_view.OnDownloadFinished(doc);
      // Lets Find go on, which waits for the whole of a download.
      m_is_downloaded = true;
    }
  }

  EventLoop m_loop;
  std::map<int, std::map<TileId, Tile>> m_grids;
  std::optional<PageSelection> m_match;
  bool m_is_downloaded = false;
  std::string m_url;
  // Of a file.
  std::optional<PDFDoc> m_doc;
  // It goes first, and with it all callbacks.
  flx::PDF::PDFViewImplTiled m_view;
};

template <class Number>
Number ToPositive(const std::string& text, const std::string& option, Number most) {
  Number number = 0;
  const char* const end = text.data() + text.size();
  // The whole text must be a number: 12px stops before the end, and -3, 0 and nan fail the
  // comparison, which is negated for the sake of nan. An empty text, or a number too large for the
  // type, leaves 0 behind and is refused too.
  if (std::from_chars(text.data(), end, number).ptr != end || !(number > 0))
    throw WrongUsage{option + " needs a number above 0, not " + text};
  if (number > most)
    throw WrongUsage{option + " needs a number up to " + std::to_string(static_cast<int>(most)) + ", not " +
                     text};
  return number;
}

}  // namespace

// Options become numbers before a document is opened, so a typing mistake costs no download. The
// search needs the page and the size that Show sets, and painting comes last because it also draws
// the selection.
void View(const Arguments& arguments) {
  constexpr int max_side = 16384;
  const std::string size = arguments.Get("--size", "800x1000");
  const std::size_t cross = size.find('x');
  if (cross == size.npos) throw WrongUsage{"--size needs a width and a height as in 800x1000, not " + size};
  const int width = ToPositive(size.substr(0, cross), "--size", max_side);
  // The default splits at index 3 into 800 and 1000. A second x, as in 800x10x2, leaves 10x2,
  // which ToPositive refuses.
  const int height = ToPositive(size.substr(cross + 1), "--size", max_side);
  const int page = ToPositive(arguments.Get("--page", "1"), "--page", std::numeric_limits<int>::max());
  std::optional<double> zoom;
  if (arguments.Has("--zoom"))
    zoom = ToPositive(arguments.Get("--zoom"), "--zoom", flx::PDF::Viewport::s_max_zoom);

  Viewer viewer(arguments.Has("--facing"));
  if (const std::string& source = arguments.operands[0]; IsAddress(source)) {
    flx::Lumora::Initialize();
    viewer.OpenURL(source, GetPassword(arguments));
  } else {
    viewer.OpenFile(source, arguments);
  }
  viewer.Show(page, width, height, zoom);
  if (arguments.Has("--find")) viewer.Find(arguments.Get("--find"));
  flx::PDF::SurfaceBuffer pixels(flx::PDF::SurfaceBuffer::e_filled_whole);
  const Surface window = pixels.MakeSurface(width, height, 4);
  viewer.Paint(window);
  try {
    WritePNG(arguments.operands[1], window);
  } catch (const flx::Common::Exception& failure) {
    throw std::runtime_error(arguments.operands[1] + ": " + failure.GetMessage());
  }
}
