// The command render: pages as image files, on as many threads as are asked for.
#include <algorithm>
#include <atomic>
#include <cctype>
#include <cmath>
#include <condition_variable>
#include <cstdio>
#include <functional>
#include <future>
#include <mutex>
#include <set>
#include <stdexcept>
#include <string_view>
#include <tuple>

#include "Commands.h"
#include "Common/Exception.h"
#include "Filters/FilterWriter.h"
#include "PDF/Render/PDFDraw.h"

using flx::PDF::Page;
using flx::PDF::PDFDoc;
using flx::PDF::PDFDraw;

namespace {

// An explicit --format wins and is checked here. An extension isn't: "page%d.JPG" gives "jpg", and
// a name without a dot is taken whole, as npos + 1 is 0.
std::string ChooseFormat(const Arguments& arguments) {
  if (arguments.Has("--format")) {
    const std::string format = arguments.Get("--format");
    if (format != "jpg" && format != "tif")
      std::ignore = FindChoice(format, "--format", "png|png8|jpeg|tiff|tiff8|bmp|raw");
    return format;
  }
  const std::string& out = arguments.operands[1];
  if (out == "-") return "png";
  std::string extension = out.substr(out.rfind('.') + 1);
  std::transform(extension.begin(), extension.end(), extension.begin(),
                 [](unsigned char letter) { return std::tolower(letter); });
  return extension;
}

// Viewers show a page whose boxes have no area in the size that a page without boxes has.
void GiveArea(const Page& page) {
  constexpr double none = 0.001;
  const flx::PDF::Rect box = page.GetBox(Page::e_crop);
  if (std::abs(box.x2 - box.x1) < none || std::abs(box.y2 - box.y1) < none)
    page.SetBox(Page::e_media, {0, 0, 612, 792});
}

// What fits a page whose size nobody asked for. A file of a kilobyte can have pages of five metres.
double GetAffordableDpi(const Page& page) {
  // The area in square inches, at 72 units to the inch, limits the resolution: 14400 by 14400
  // units are 40000 square inches, 1e8 / 40000 is 2500, and its root allows 50 dpi. A page of 612
  // by 792 may have 1034.
  constexpr double most_pixels = 1e8;
  const double square_inches = flx::PDF::IMPL_FLX_PageGetPageWidth(page.GetSDFObj(), Page::e_crop) / 72 *
                               flx::PDF::IMPL_FLX_PageGetPageHeight(page.GetSDFObj(), Page::e_crop) / 72;
  const double dpi = std::min(std::sqrt(most_pixels / square_inches), 1e6);
  // Rounding down keeps within the limit, but below 1 it would give 0.
  return dpi < 1 ? dpi : std::floor(dpi);
}

// Below 1, two significant digits are kept: 0.254 becomes "0.25", where "%.0f" would print 0.
std::string ToText(double dpi) {
  char text[32];
  std::snprintf(text, sizeof text, dpi < 1 ? "%.2g" : "%.0f", dpi);
  return text;
}

// What couldn't be drawn on a page, each reason once.
struct Warnings {
  // The callback for the rasterizer, which hands back the Warnings object as the second argument.
  // It keeps the text after the label up to the end of that line, or the first line if there is no
  // label.
  static void Add(const char* report, void* warnings) {
    constexpr std::string_view label = "Message: ";
    std::string_view text = report;
    if (const std::size_t start = text.find(label); start != text.npos)
      text.remove_prefix(start + label.size());
    static_cast<Warnings*>(warnings)->messages.emplace(text.substr(0, text.find('\n')));
  }
  void Print(std::uint32_t page_number) {
    // The exchange empties the set, so that the next page on this thread starts without old
    // messages.
    for (const std::string& message : std::exchange(messages, {}))
      Complain("Page " + std::to_string(page_number) + ": " + ToSentence(ToLine(Decode(message))));
  }
  // Some quote the document.
  static flx::UString Decode(const std::string& message) {
    try {
      return flx::UString(message, flx::UString::e_utf8);
    } catch (const flx::Common::Exception&) {
      return flx::UString(message, flx::UString::e_winansi);
    }
  }

  std::set<std::string> messages;
};

// Standard output for the pictures of one thread. It keeps the bytes back while earlier pictures are still
// being written.
class PictureOutput : public flx::Filters::BufFilter {
public:
  explicit PictureOutput(std::function<bool()> has_turn)
      : BufFilter(nullptr, 1 << 18, false), m_has_turn(std::move(has_turn)) {}

  const char* GetName() const override { return "PictureOutput"; }
  // On its turn, a picture prints the bytes it kept back before the new ones, so their order
  // holds. Until then they pile up in m_waiting, with no limit on the memory. Either way the
  // buffer starts over, with its whole size free.
  std::uint64_t Process() override {
    if (m_has_turn()) {
      Print(m_waiting);
      m_waiting.clear();
      Print({mp_buf_begin, mp_position});
    } else {
      m_waiting.insert(m_waiting.end(), mp_buf_begin, mp_position);
    }
    mp_position = mp_buf_begin;
    return m_available = BufSize();
  }
  void Flush() override { Process(); }

private:
  static void Print(std::span<const std::uint8_t> bytes) {
    if (!bytes.empty()) std::fwrite(bytes.data(), 1, bytes.size(), stdout);
  }

  std::function<bool()> m_has_turn;
  std::vector<std::uint8_t> m_waiting;
};

// One job is shared by all threads. m_next hands out the pages, m_turn orders the pictures on
// standard output, and m_failed ends the work everywhere.
class RenderJob {
public:
  RenderJob(const Arguments& arguments, const PDFDoc& doc)
      : m_doc(doc),
        m_pages(ChoosePages(arguments, doc)),
        m_out(arguments.operands[1]),
        m_format(ChooseFormat(arguments)),
        m_dpi(ToNumber(arguments.Get("--dpi", "150"), "--dpi", 1)),
        m_may_lower_dpi(!arguments.Has("--dpi")) {
    if (m_pages.empty()) throw std::runtime_error("There are no pages");
    if (m_pages.size() > 1 && m_out != "-" && m_out.find("%d") == m_out.npos)
      throw std::runtime_error("Several pages need %d in the name of the output, for the page number");
    m_progress.SetRange(0, m_pages.size());
    // GiveArea changes pages, so it has to run here, before the threads start that read the
    // document without a lock.
    for (const std::uint32_t number : m_pages) GiveArea(doc.GetPage(number));
  }

  // Each thread runs this, with a PDFDraw of its own. The first failure stops all.
  void Work() {
    try {
      DrawPages();
    } catch (...) {
      // The flag is set under the lock: a thread between its test and its sleep in AwaitTurn could
      // otherwise miss the notification and wait forever.
      const std::lock_guard lock(m_mutex);
      m_failed = true;
      m_turn_changed.notify_all();
      throw;
    }
  }

private:
  void DrawPages() {
    PDFDraw draw(m_dpi);
    Warnings warnings;
    draw.SetCancelFlag(&m_failed);
    draw.GetRasterizer().SetErrorCallback(Warnings::Add, &warnings);
    std::size_t index;
    // Where nothing is compressed meanwhile, keeping the bytes back would only be one more copy.
    const bool is_plain = m_format == "raw" || m_format == "bmp";
    // The lambda refers to the variable index, so one output serves all pages that this thread
    // takes.
    PictureOutput output([&] {
      if (is_plain) AwaitTurn(index);
      return m_turn == index;
    });
    while ((index = m_next++) < m_pages.size() && !m_failed) {
      const std::uint32_t number = m_pages[index];
      const double dpi = ChooseDpi(number, warnings);
      draw.SetDPI(dpi);
      try {
        if (m_out == "-") {
          ExportInTurn(draw, index, output);
        } else {
          draw.Export(m_doc.GetPage(number), ToPath(GetFileName(number)), m_format);
        }
      } catch (const flx::Common::Exception& failure) {
        throw std::runtime_error("Page " + std::to_string(number) + " can't be drawn to " +
                                 GetFileName(number) + " at " + ToText(dpi) + " dpi: " + failure.GetCause());
      }
      // One lock for both, so that the lines of different threads don't mix.
      const std::lock_guard lock(m_mutex);
      warnings.Print(number);
      m_progress.Step();
    }
  }

  // A resolution that the user asked for is kept, however large the page. Otherwise a lower one
  // may be chosen, and the note about it is printed with the page's other warnings.
  double ChooseDpi(std::uint32_t page_number, Warnings& warnings) const {
    const double affordable = GetAffordableDpi(m_doc.GetPage(page_number));
    if (!m_may_lower_dpi || affordable >= m_dpi) return m_dpi;
    warnings.messages.insert("It is so large that it is drawn at " + ToText(affordable) +
                             " dpi. --dpi sets another resolution");
    return affordable;
  }

  std::string GetFileName(std::uint32_t page_number) const {
    // Only the first %d is replaced, as plain text and not by printf: "p%d.png" gives "p12.png"
    // for page 12.
    const std::size_t place = m_out.find("%d");
    return place == m_out.npos ? m_out : std::string(m_out).replace(place, 2, std::to_string(page_number));
  }

  // Standard output gets the pictures in the order of the pages, whichever is drawn first.
  void ExportInTurn(PDFDraw& draw, std::size_t index, PictureOutput& output) {
    flx::Filters::FilterWriter writer(output);
    draw.Export(m_doc.GetPage(m_pages[index]), writer, m_format);
    // Export may end before the turn comes. The flush then writes what was kept back, and the turn
    // passes on only after it, or the next picture could mix with this one.
    AwaitTurn(index);
    output.Flush();
    const std::lock_guard lock(m_mutex);
    ++m_turn;
    m_turn_changed.notify_all();
  }

  void AwaitTurn(std::size_t index) {
    std::unique_lock lock(m_mutex);
    // Without m_failed here, threads would wait forever for a page whose thread has given up.
    m_turn_changed.wait(lock, [&] { return m_turn == index || m_failed; });
  }

  const PDFDoc& m_doc;
  const std::vector<std::uint32_t> m_pages;
  const std::string m_out, m_format;
  const std::uint32_t m_dpi;
  const bool m_may_lower_dpi;
  std::atomic<std::size_t> m_next = 0;
  std::atomic<bool> m_failed = false;

  std::mutex m_mutex;
  ProgressLine m_progress{"Drawing"};
  std::atomic<std::size_t> m_turn = 0;
  std::condition_variable m_turn_changed;
};

}  // namespace

void Render(const Arguments& arguments) {
  const std::uint32_t thread_count = ToNumber(arguments.Get("--threads", "1"), "--threads", 1, 1024);
  // Threads that only read a document need no lock among themselves.
  const PDFDoc doc = Open(arguments.operands[0], arguments);
  RenderJob job(arguments, doc);
  // This must stay below job and doc: futures from std::async wait in their destructors, so if
  // job.Work() throws, the threads still end before what they use is gone.
  std::vector<std::future<void>> others;
  // Counts from 1 because this thread works as well: --threads 4 starts three more.
  for (std::uint32_t i = 1; i < thread_count; ++i)
    others.push_back(std::async(std::launch::async, &RenderJob::Work, &job));
  job.Work();
  // get() throws again what its thread threw.
  for (std::future<void>& other : others) other.get();
}
