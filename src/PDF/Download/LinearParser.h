#pragma once
#include <memory>
#include <optional>

#include "PDF/Download/LinearHandler.h"
#include "SDF/Read/Parser.h"

namespace flx::SDF {
class SecurityHandler;
}

namespace flx::PDF::Download {
class PDFLinearHandler;

// Reads what a file says about its own layout, without a document. Only a failed download and a missing
// header throw: other damage makes the file count as not linearized.
class LinearParser final : private SDF::Parser {
public:
  // The input is a reader of the download, for this parser alone.
  LinearParser(LinearDownloader& downloader, Filters::Filter& input)
      : Parser(nullptr, input), m_downloader(downloader) {}

  // Recognises the format.
  std::unique_ptr<LinearHandler> CreateHandler(std::uint64_t file_length);
  // The security handler is that of the file, or null.
  void ReadHintStreams(PDFLinearHandler& handler, SDF::SecurityHandler* security);

private:
  struct ObjectId {
    std::uint32_t obj_num;
    std::uint16_t gen_num;
  };

  bool ContainerOperator(std::string_view keyword) override;
  bool StartsWith(std::string_view text);
  // Puts objects on an empty stack up to a keyword. False when it is another one.
  bool ReadUpTo(std::string_view keyword);
  std::optional<ObjectId> ReadObjectHeader();
  // Appends the decoded data, and returns the dictionary.
  SDF::OwnedValue GetHintStream(std::uint64_t offset, SDF::SecurityHandler* security,
                                std::vector<std::uint8_t>& data);

  LinearDownloader& m_downloader;
};

}  // namespace flx::PDF::Download
