#pragma once
#include <cups/cups.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <string>

#include "Platform/SharedLibrary.h"

namespace flx::Platform {
class File;
}

namespace folivex::Printing {

// The system's printing library, loaded for the first printer: it brings thirty others along.
struct CupsLibrary {
  flx::Platform::SharedLibrary library{"libcups.so.2"};
  FLX_LIBRARY_FUNCTION(library, cupsDoRequest);
  FLX_LIBRARY_FUNCTION(library, cupsEncryption);
  FLX_LIBRARY_FUNCTION(library, cupsFreeDests);
  FLX_LIBRARY_FUNCTION(library, cupsGetNamedDest);
  FLX_LIBRARY_FUNCTION(library, cupsGetOption);
  FLX_LIBRARY_FUNCTION(library, cupsGetResponse);
  FLX_LIBRARY_FUNCTION(library, cupsLastErrorString);
  FLX_LIBRARY_FUNCTION(library, cupsSendRequest);
  FLX_LIBRARY_FUNCTION(library, cupsServer);
  FLX_LIBRARY_FUNCTION(library, cupsSetPasswordCB2);
  FLX_LIBRARY_FUNCTION(library, cupsUser);
  FLX_LIBRARY_FUNCTION(library, cupsWriteRequestData);
  FLX_LIBRARY_FUNCTION(library, httpClose);
  FLX_LIBRARY_FUNCTION(library, httpConnect2);
  FLX_LIBRARY_FUNCTION(library, httpSeparateURI);
  FLX_LIBRARY_FUNCTION(library, httpSetTimeout);
  FLX_LIBRARY_FUNCTION(library, ippAddInteger);
  FLX_LIBRARY_FUNCTION(library, ippAddBoolean);
  FLX_LIBRARY_FUNCTION(library, ippAddString);
  FLX_LIBRARY_FUNCTION(library, ippAddStrings);
  FLX_LIBRARY_FUNCTION(library, ippDelete);
  FLX_LIBRARY_FUNCTION(library, ippErrorString);
  FLX_LIBRARY_FUNCTION(library, ippFindAttribute);
  FLX_LIBRARY_FUNCTION(library, ippGetCollection);
  FLX_LIBRARY_FUNCTION(library, ippGetCount);
  FLX_LIBRARY_FUNCTION(library, ippGetInteger);
  FLX_LIBRARY_FUNCTION(library, ippGetResolution);
  FLX_LIBRARY_FUNCTION(library, ippGetStatusCode);
  FLX_LIBRARY_FUNCTION(library, ippGetString);
  FLX_LIBRARY_FUNCTION(library, ippLength);
  FLX_LIBRARY_FUNCTION(library, ippNewRequest);
  FLX_LIBRARY_FUNCTION(library, ippPort);
  FLX_LIBRARY_FUNCTION(library, pwgMediaForSize);
};

// Also keeps the library from asking for a password on this thread's terminal. Throws when there is no such
// library.
const CupsLibrary& Cups();

struct IppDeleter {
  void operator()(ipp_t* message) const { Cups().ippDelete(message); }
};
using IppMessage = std::unique_ptr<ipp_t, IppDeleter>;

// A printer, or the queue of one.
struct PrinterAddress {
  std::string host;
  int port = 0;
  std::string resource, uri;
  http_encryption_t encryption = HTTP_ENCRYPTION_NEVER;
};

// Throws when there is no such printer, or it can't be used.
PrinterAddress FindPrinter(const std::string& name_or_uri);

// One connection to a printer. All members throw when it doesn't answer or refuses.
class PrinterConnection {
public:
  // The flag, which may be null, interrupts whatever waits.
  PrinterConnection(const PrinterAddress& address, const std::atomic<bool>* cancel,
                    std::chrono::seconds patience = std::chrono::seconds(120));
  PrinterConnection(const PrinterConnection&) = delete;
  PrinterConnection& operator=(const PrinterConnection&) = delete;
  ~PrinterConnection();

  // The job counts unless it is 0.
  IppMessage NewRequest(ipp_op_t operation, int job = 0) const;
  // Goes on for a moment after a cancel: nobody could cancel a job whose number never came.
  IppMessage Send(IppMessage request);
  // With a document, and without that moment.
  IppMessage Send(IppMessage request, const flx::Platform::File& file);

private:
  static int OnTimeout(http_t* http, void* self);
  void CheckNotCancelled() const;
  [[noreturn]] void ThrowNoAnswer() const;
  IppMessage Check(ipp_t* response) const;

  const PrinterAddress m_address;
  const std::atomic<bool>* const mp_cancel;
  const std::chrono::seconds m_patience;
  http_t* mp_http = nullptr;
  // After a cancel, how long it goes on, and since when.
  std::chrono::seconds m_grace{0};
  std::chrono::steady_clock::time_point m_cancel_time{};
  // When something last moved.
  std::chrono::steady_clock::time_point m_last_progress;
};

}  // namespace folivex::Printing
