/*
 * Finds printers and exchanges IPP messages with them through a library loaded at run time. A name
 * is looked up as a queue and an address with :// is taken apart; either gives a PrinterAddress,
 * to which a PrinterConnection connects in its constructor. Requests come from NewRequest, can get
 * further attributes from the caller, and go through one of the two Send methods, which pass the
 * answer to Check. While the library waits on the connection it calls OnTimeout, which decides
 * from the cancel flag, m_grace and m_last_progress whether to go on, so both Send methods set the
 * last two before they wait.
 */
#include "Platform/Printing/Cups.h"

#include <algorithm>
#include <vector>

#include <folivex/Runtime/Object.h>

#include "Common/Exception.h"
#include "Platform/File.h"

namespace folivex::Printing {

namespace {

using Clock = std::chrono::steady_clock;

// No new attempt starts after this, but the last one may end up to s_attempt_time later.
constexpr std::chrono::seconds s_connection_time(30);
// How often a cancelled job is noticed while it connects, and while it waits for the printer.
constexpr std::chrono::seconds s_attempt_time(5);
constexpr double s_seconds_between_looks = 0.2;

// Null makes the library give up the login instead of asking.
const char* RefusePassword(const char* /*prompt*/, http_t* /*http*/, const char* /*method*/,
                           const char* /*resource*/, void* /*data*/) {
  return nullptr;
}

// If loading throws, the static stays uninitialised, and the next call tries again. The loader's
// exception is turned into the one that callers of this namespace catch.
const CupsLibrary& LoadCups() {
  try {
    static const CupsLibrary cups;
    return cups;
  } catch (const flx::Common::Exception& failure) {
    throw Exception(E_FAIL, "Printers can't be used. " + failure.GetMessage());
  }
}

std::string Quote(const std::string& text) { return "\"" + text + "\""; }

PrinterAddress ParseUri(const std::string& uri) {
  char scheme[32], user[256], host[256], resource[1024];
  PrinterAddress address;
  const http_uri_status_t status =
      Cups().httpSeparateURI(HTTP_URI_CODING_ALL, uri.c_str(), scheme, sizeof scheme, user, sizeof user, host,
                             sizeof host, &address.port, resource, sizeof resource);
  // Values below OK are errors, such as a part that doesn't fit its buffer. Those above it are
  // mere warnings, such as a missing resource, and pass.
  if (status < HTTP_URI_STATUS_OK || !*host) throw Exception(E_INVALIDARG, "This is no printer's address");
  // The library would accept any certificate.
  if (std::string(scheme) == "ipps")
    throw Exception(E_INVALIDARG,
                    "Printers at ipps:// addresses need a queue: set one up, and give its name");
  if (std::string(scheme) != "ipp") throw Exception(E_INVALIDARG, "Printers have addresses with ipp://");
  if (*user)
    throw Exception(E_INVALIDARG, "Printers with a login need a queue: set one up, and give its name");
  address.host = host;
  address.resource = resource;
  address.uri = uri;
  return address;
}

// An empty name means the default printer. The URI stays as the queue gave it, since requests name
// the printer by it; only the connection goes to the server, port and encryption that the library
// is set up for.
PrinterAddress FindQueue(const std::string& name) {
  const CupsLibrary& cups = Cups();
  const auto free_dest = [&](cups_dest_t* dest) { cups.cupsFreeDests(1, dest); };
  const std::unique_ptr<cups_dest_t, decltype(free_dest)> dest(
      cups.cupsGetNamedDest(nullptr, name.empty() ? nullptr : name.c_str(), nullptr), free_dest);
  if (!dest)
    throw Exception(E_FAIL,
                    name.empty() ? "There is no default printer" : "There is no printer " + Quote(name));
  const char* const uri = cups.cupsGetOption("printer-uri-supported", dest->num_options, dest->options);
  if (!uri) throw Exception(E_FAIL, "The printer " + Quote(dest->name) + " has no queue");
  PrinterAddress address = ParseUri(uri);
  // The queue's address names its server as others see it.
  address.host = cups.cupsServer();
  address.port = cups.ippPort();
  address.encryption = cups.cupsEncryption();
  return address;
}

}  // namespace

const CupsLibrary& Cups() {
  const CupsLibrary& cups = LoadCups();
  // The library keeps its password callback per thread, so a thread-local initialiser sets it once
  // on each thread that gets here.
  thread_local const bool is_ready = (cups.cupsSetPasswordCB2(RefusePassword, nullptr), true);
  static_cast<void>(is_ready);
  return cups;
}

PrinterAddress FindPrinter(const std::string& name_or_uri) {
  return name_or_uri.find("://") == std::string::npos ? FindQueue(name_or_uri) : ParseUri(name_or_uri);
}

PrinterConnection::PrinterConnection(const PrinterAddress& address, const std::atomic<bool>* cancel,
                                     std::chrono::seconds patience)
    : m_address(address), mp_cancel(cancel), m_patience(patience) {
  // A shorter patience also shortens this: with 10 seconds, attempts stop after 10 instead of 30.
  const Clock::time_point end = Clock::now() + std::min(s_connection_time, patience);
  while (!mp_http) {
    CheckNotCancelled();
    // An attempt that fails within 4.5 of its 5 seconds counts as refused and isn't repeated. One
    // that took longer has timed out, and is tried again until the end, with a look at the cancel
    // flag in between.
    const Clock::time_point start = Clock::now();
    const auto limit = std::chrono::duration_cast<std::chrono::milliseconds>(s_attempt_time);
    mp_http = Cups().httpConnect2(address.host.c_str(), address.port, nullptr, AF_UNSPEC, address.encryption,
                                  1, static_cast<int>(limit.count()), nullptr);
    // A refusal comes at once.
    const bool is_refused = Clock::now() - start < limit * 9 / 10;
    if (!mp_http && (is_refused || Clock::now() > end)) ThrowNoAnswer();
  }
  m_last_progress = Clock::now();
  // The library keeps the pointer to this object for its callback, so the connection must stay at
  // its address.
  Cups().httpSetTimeout(mp_http, s_seconds_between_looks, OnTimeout, this);
}

PrinterConnection::~PrinterConnection() { Cups().httpClose(mp_http); }

// Called about every 0.2 seconds while nothing arrives or leaves; 0 gives up, anything else waits
// on. The first call that sees the cancel notes the time, and the grace counts from there: with 10
// seconds, a cancel seen at second 3 ends the wait at 13, unless the patience runs out earlier.
int PrinterConnection::OnTimeout(http_t* /*http*/, void* self) {
  auto& connection = *static_cast<PrinterConnection*>(self);
  const Clock::time_point now = Clock::now();
  const bool is_cancelled = connection.mp_cancel && *connection.mp_cancel;
  if (is_cancelled && connection.m_cancel_time == Clock::time_point()) connection.m_cancel_time = now;
  if (is_cancelled && now - connection.m_cancel_time >= connection.m_grace) return 0;
  return now - connection.m_last_progress < connection.m_patience;
}

void PrinterConnection::CheckNotCancelled() const {
  if (mp_cancel && *mp_cancel) throw Exception(E_FAIL, "The job was cancelled");
}

// The cancel is checked first, because a wait that it ended looks like a printer that doesn't
// answer.
void PrinterConnection::ThrowNoAnswer() const {
  CheckNotCancelled();
  throw Exception(E_FAIL, "The printer at " + m_address.host + " doesn't answer");
}

IppMessage PrinterConnection::NewRequest(ipp_op_t operation, int job) const {
  const CupsLibrary& cups = Cups();
  IppMessage request(cups.ippNewRequest(operation));
  // The printer and the job come first, as the protocol wants it.
  cups.ippAddString(request.get(), IPP_TAG_OPERATION, IPP_TAG_URI, "printer-uri", nullptr,
                    m_address.uri.c_str());
  if (job != 0) cups.ippAddInteger(request.get(), IPP_TAG_OPERATION, IPP_TAG_INTEGER, "job-id", job);
  cups.ippAddString(request.get(), IPP_TAG_OPERATION, IPP_TAG_NAME, "requesting-user-name", nullptr,
                    cups.cupsUser());
  return request;
}

IppMessage PrinterConnection::Send(IppMessage request) {
  m_grace = std::chrono::seconds(10);
  m_last_progress = Clock::now();
  // cupsDoRequest deletes the request itself, hence release().
  return Check(Cups().cupsDoRequest(mp_http, request.release(), m_address.resource.c_str()));
}

IppMessage PrinterConnection::Send(IppMessage request, const flx::Platform::File& file) {
  const CupsLibrary& cups = Cups();
  const char* const resource = m_address.resource.c_str();
  CheckNotCancelled();
  // No grace: the next time-out after a cancel ends the transfer.
  m_grace = std::chrono::seconds(0);
  m_last_progress = Clock::now();
  // The length is announced before the data, so the file must keep its size until all of it is
  // sent.
  const std::size_t length = cups.ippLength(request.get()) + file.Size();
  // Unlike cupsDoRequest, this leaves the request to its owner, hence get().
  if (cups.cupsSendRequest(mp_http, request.get(), resource, length) != HTTP_STATUS_CONTINUE) ThrowNoAnswer();
  std::vector<std::uint8_t> piece(64 << 10);
  for (std::uint64_t offset = 0;;) {
    CheckNotCancelled();
    const std::int64_t size = file.ReadAt(offset, piece);
    if (size < 0) throw Exception(E_FAIL, "The job can't be read");
    if (size == 0) break;
    const auto* const bytes = reinterpret_cast<const char*>(piece.data());
    if (cups.cupsWriteRequestData(mp_http, bytes, static_cast<std::size_t>(size)) != HTTP_STATUS_CONTINUE)
      ThrowNoAnswer();
    // The patience applies to each piece and not to the whole document, so a long job may take
    // longer than that as long as data moves.
    m_last_progress = Clock::now();
    offset += static_cast<std::uint64_t>(size);
  }
  return Check(cups.cupsGetResponse(mp_http, resource));
}

// Takes over the response, which is deleted here if the printer refused.
IppMessage PrinterConnection::Check(ipp_t* response) const {
  // After a time-out, the library's own last error can be "Success".
  if (!response) ThrowNoAnswer();
  const CupsLibrary& cups = Cups();
  IppMessage message(response);
  const ipp_status_t status = cups.ippGetStatusCode(response);
  // IPP counts all statuses below this as success: 0x0001, where attributes were ignored or
  // substituted, passes, while 0x0406, not found, throws.
  constexpr int first_failure = 0x100;
  if (status < first_failure) return message;
  ipp_attribute_t* const reason = cups.ippFindAttribute(response, "status-message", IPP_TAG_TEXT);
  const char* const text = reason ? cups.ippGetString(reason, 0, nullptr) : nullptr;
  throw Exception(
      E_FAIL, std::string("The printer refuses: ") + (text && *text ? text : cups.ippErrorString(status)));
}

}  // namespace folivex::Printing
