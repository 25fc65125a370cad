/*
 * Prints PDF files on an IPP printer or queue. Constructing the target finds the address and asks
 * the printer once for its formats, papers and resolution, which later calls of GetInfo return.
 * Submit opens the file, creates a job with the ticket's settings, and sends the file as the job's
 * one document. If sending fails, the job is cancelled through a second connection. Lengths are in
 * 1/96 inch here and in hundredths of a millimetre in messages, and are converted when read or
 * written.
 */
#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include <folivex/Printing/PackageTarget.h>

#include "Platform/File.h"
#include "Platform/Printing/Cups.h"
#include "Platform/Printing/Papers.h"
#include "Platform/Runtime/Registration.h"

namespace folivex::Printing {

namespace {

// What most printers need, in 1/96 inch, for those that don't tell.
constexpr double s_usual_margin = 24;
constexpr const char* s_pdf = "application/pdf";
// In bytes of UTF-8, not in characters.
constexpr std::size_t s_longest_title = 127;

// Printers count in hundredths of a millimetre.
double FromPrinter(int length) { return FromMillimetres(length / 100.0); }
// Rounded, since a sheet's size may not come out whole: 816 gives 21590, the 215.9 mm of Letter.
int ToPrinter(double length) { return static_cast<int>(std::lround(length * 2540 / 96)); }

// Absent or of another type, it is 0.
int GetNumber(ipp_t* collection, const char* name) {
  ipp_attribute_t* const value = Cups().ippFindAttribute(collection, name, IPP_TAG_INTEGER);
  return value ? Cups().ippGetInteger(value, 0) : 0;
}

// Without a size for rolls and whatever else is cut to any length.
Paper ReadPaper(ipp_t* media) {
  Paper paper;
  // A width of 0 marks a paper without a usable size, which AddPaper drops.
  paper.width = paper.height = 0;
  ipp_attribute_t* const size_value = Cups().ippFindAttribute(media, "media-size", IPP_TAG_BEGIN_COLLECTION);
  if (!size_value) return paper;
  ipp_t* const size = Cups().ippGetCollection(size_value, 0);
  // A range in place of a number is of another type, so it reads as 0 and ends up as no size.
  const int width = GetNumber(size, "x-dimension"), height = GetNumber(size, "y-dimension");
  if (width <= 0 || height <= 0) return paper;
  const pwg_media_t* const known = Cups().pwgMediaForSize(width, height);
  // Prefers the short PPD name, like "Letter", to the longer standard one.
  if (known) paper.name = known->ppd ? known->ppd : known->pwg;
  paper.width = FromPrinter(width);
  paper.height = FromPrinter(height);
  paper.left = FromPrinter(GetNumber(media, "media-left-margin"));
  paper.top = FromPrinter(GetNumber(media, "media-top-margin"));
  paper.right = FromPrinter(GetNumber(media, "media-right-margin"));
  paper.bottom = FromPrinter(GetNumber(media, "media-bottom-margin"));
  return paper;
}

// A sheet comes twice when it can also be printed to its edges, which takes an option of its own.
void AddPaper(std::vector<Paper>& papers, const Paper& paper) {
  if (paper.width <= 0) return;
  const auto get_margins = [](const Paper& p) { return p.left + p.top + p.right + p.bottom; };
  // Comparing doubles exactly works here because equal numbers from the printer convert to equal
  // results.
  const auto same = std::find_if(papers.begin(), papers.end(), [&](const Paper& other) {
    return other.width == paper.width && other.height == paper.height;
  });
  if (same == papers.end()) {
    papers.push_back(paper);
  } else if (get_margins(*same) == 0) {
    *same = paper;
  }
}

void ReadPapers(ipp_t* printer, TargetInfo& info) {
  const CupsLibrary& cups = Cups();
  ipp_attribute_t* const known =
      cups.ippFindAttribute(printer, "media-col-database", IPP_TAG_BEGIN_COLLECTION);
  for (int i = 0; known && i < cups.ippGetCount(known); ++i)
    AddPaper(info.papers, ReadPaper(cups.ippGetCollection(known, i)));
  // Also when the printer lists nothing but papers without a size. Without this, front() below
  // would have no element.
  if (info.papers.empty()) info.papers = GetUsualPapers(s_usual_margin);

  info.default_paper = info.papers.front();
  ipp_attribute_t* const chosen =
      cups.ippFindAttribute(printer, "media-col-default", IPP_TAG_BEGIN_COLLECTION);
  if (!chosen) return;
  const Paper paper = ReadPaper(cups.ippGetCollection(chosen, 0));
  // The default may be missing from the database, and is added then.
  AddPaper(info.papers, paper);
  // Takes the list's entry and not the paper just read, since AddPaper may have kept another one
  // with different margins. A default without a size matches nothing, which leaves the first
  // paper.
  for (const Paper& own : info.papers)
    if (own.width == paper.width && own.height == paper.height) info.default_paper = own;
}

void ReadResolution(ipp_t* printer, TargetInfo& info) {
  ipp_attribute_t* const value =
      Cups().ippFindAttribute(printer, "printer-resolution-default", IPP_TAG_RESOLUTION);
  if (!value) return;
  int y = 0;
  ipp_res_t units = IPP_RES_PER_INCH;
  const int x = Cups().ippGetResolution(value, 0, &y, &units);
  if (x <= 0 || y <= 0) return;
  // Dots per centimetre become dots per inch: 236 gives 599.44, rounded to 599.
  const double factor = units == IPP_RES_PER_CM ? 2.54 : 1;
  info.dpi_x = static_cast<int>(std::lround(x * factor));
  info.dpi_y = static_cast<int>(std::lround(y * factor));
}

// Throws also when the printer doesn't say what it takes.
void CheckTakesPdf(ipp_t* printer) {
  const CupsLibrary& cups = Cups();
  ipp_attribute_t* const formats =
      cups.ippFindAttribute(printer, "document-format-supported", IPP_TAG_MIMETYPE);
  for (int i = 0; formats && i < cups.ippGetCount(formats); ++i)
    if (std::strcmp(cups.ippGetString(formats, i, nullptr), s_pdf) == 0) return;
  throw Exception(E_FAIL, "The printer takes no PDF: set up a queue for it, and give its name");
}

TargetInfo AskPrinter(const PrinterAddress& address) {
  // There is no flag to cancel this, so only the connection's own time limits end it.
  PrinterConnection connection(address, nullptr);
  IppMessage request = connection.NewRequest(IPP_OP_GET_PRINTER_ATTRIBUTES);
  // Printers leave the first one out unless it is asked for.
  const char* const names[] = {"media-col-database", "media-col-default", "printer-resolution-default",
                               "document-format-supported"};
  Cups().ippAddStrings(request.get(), IPP_TAG_OPERATION, IPP_TAG_KEYWORD, "requested-attributes",
                       std::size(names), nullptr, names);
  const IppMessage printer = connection.Send(std::move(request));
  CheckTakesPdf(printer.get());
  TargetInfo info;
  info.wants_upright_sheets = true;
  ReadPapers(printer.get(), info);
  ReadResolution(printer.get(), info);
  return info;
}

// Longer ones, and those with line ends, can cost the whole job.
std::string MakeJobName(const String& title) {
  std::string name = title.ToUtf8();
  // The lambda takes unsigned char because bytes of UTF-8 from 0x80 up could be negative as char,
  // and would then be replaced as control characters.
  std::replace_if(
      name.begin(), name.end(), [](unsigned char c) { return c < 0x20 || c == 0x7F; }, ' ');
  if (name.size() <= s_longest_title) return name;
  // The first byte to be cut off. If it continues a character, the cut moves back to where that
  // character starts: with a two-byte one at 126 and 127, the name ends after 126 bytes.
  std::size_t end = s_longest_title;
  while ((name[end] & 0xC0) == 0x80) --end;
  return name.substr(0, end);
}

const char* GetSides(Duplex duplex) {
  if (duplex == Duplex::e_long_edge) return "two-sided-long-edge";
  return duplex == Duplex::e_short_edge ? "two-sided-short-edge" : "one-sided";
}

int CreateJob(PrinterConnection& connection, const JobTicket& ticket) {
  const CupsLibrary& cups = Cups();
  IppMessage request = connection.NewRequest(IPP_OP_CREATE_JOB);
  const auto add = [&](ipp_tag_t group, ipp_tag_t type, const char* name, const char* value) {
    cups.ippAddString(request.get(), group, type, name, nullptr, value);
  };
  // The operation attributes must be complete before those of the job begin, so the name comes
  // first.
  add(IPP_TAG_OPERATION, IPP_TAG_NAME, "job-name", MakeJobName(ticket.title).c_str());
  const pwg_media_t* const media =
      cups.pwgMediaForSize(ToPrinter(ticket.paper.width), ToPrinter(ticket.paper.height));
  // Without a match the attribute is left out, and the printer uses its default paper.
  if (media) add(IPP_TAG_JOB, IPP_TAG_KEYWORD, "media", media->pwg);
  cups.ippAddInteger(request.get(), IPP_TAG_JOB, IPP_TAG_INTEGER, "copies", ticket.copies);
  add(IPP_TAG_JOB, IPP_TAG_KEYWORD, "sides", GetSides(ticket.duplex));
  add(IPP_TAG_JOB, IPP_TAG_KEYWORD, "print-color-mode",
      ticket.color_mode == ColorMode::e_color ? "color" : "monochrome");
  // The sheets are as they should be.
  add(IPP_TAG_JOB, IPP_TAG_KEYWORD, "print-scaling", "none");
  const IppMessage job = connection.Send(std::move(request));
  // A missing number reads as 0, which NewRequest would take for no job at all.
  const int id = GetNumber(job.get(), "job-id");
  if (id == 0) throw Exception(E_FAIL, "The printer took no job");
  return id;
}

void SendDocument(PrinterConnection& connection, int job, const flx::Platform::File& file) {
  IppMessage request = connection.NewRequest(IPP_OP_SEND_DOCUMENT, job);
  Cups().ippAddString(request.get(), IPP_TAG_OPERATION, IPP_TAG_MIMETYPE, "document-format", nullptr, s_pdf);
  // Closes the job, so that the printer doesn't wait for further documents.
  Cups().ippAddBoolean(request.get(), IPP_TAG_OPERATION, "last-document", 1);
  connection.Send(std::move(request), file);
}

// Before the interrupted connection ends, which some printers take for the end of the document.
void CancelJob(const PrinterAddress& address, int job) {
  try {
    constexpr std::chrono::seconds patience(10);
    // Gets no cancel flag: when the user cancelled, that flag is already set, and the constructor
    // would throw before it connects.
    PrinterConnection connection(address, nullptr, patience);
    connection.Send(connection.NewRequest(IPP_OP_CANCEL_JOB, job));
  } catch (const Exception&) {
    // The first failure tells more.
  }
}

class PrinterTargetImpl final : public IPackageTarget, private folivex::Internal::LiveObject {
public:
  // The address is needed to ask for the info, so m_address must stay declared before m_info. An
  // unknown or unsuitable printer makes the construction throw.
  explicit PrinterTargetImpl(const std::string& name_or_uri)
      : m_address(FindPrinter(name_or_uri)), m_info(AskPrinter(m_address)) {}

  PackageFormat GetFormat() override { return PackageFormat::e_pdf; }
  TargetInfo GetInfo() override { return m_info; }
  void Submit(const String& path, const JobTicket& ticket, const std::atomic<bool>& cancel) override {
    // Opened before the printer hears anything, so an unreadable file leaves no job behind.
    const auto file = flx::Platform::File::Open(path.ToUtf8(), flx::Platform::File::e_read);
    if (!file) throw Exception(E_FAIL, "The job can't be read");
    PrinterConnection connection(m_address, &cancel);
    // A cancel in here normally still yields the number, thanks to the grace in Send. SendDocument
    // then notices the flag before it sends, and the job is cancelled below.
    const int job = CreateJob(connection, ticket);
    try {
      SendDocument(connection, job, *file);
    } catch (const Exception&) {
      // The first connection is still open here, as it is declared outside the try block.
      CancelJob(m_address, job);
      throw;
    }
  }

private:
  const PrinterAddress m_address;
  const TargetInfo m_info;
};

struct PrinterTargetStatics final : PrinterTarget::Statics {
  Ref<IPackageTarget> New(const String& name_or_uri) override {
    return Make<PrinterTargetImpl>(name_or_uri.ToUtf8());
  }
};
folivex::Internal::Registration<PrinterTargetStatics> printer_target_registration;

}  // namespace

}  // namespace folivex::Printing
