#pragma once
#include <memory>
#include <string>
#include <vector>

#include "Common/Text/UString.h"
#include "Convert/Convert.h"
#include "Convert/DocumentConversion.h"
#include "Layout/Base/RunInfo.h"

namespace flx::Filters {
class Filter;
}

namespace flx::PDF {
class SDFOptionsBase;

// Where further fonts and other resources of the conversion lie: files, or the folders that hold them under
// their usual names. Everything works without them.
struct DocxConversionOptions {
  DocxConversionOptions() = default;
  // Throws when a path is no text.
  explicit DocxConversionOptions(const SDFOptionsBase& options);

  std::string layout_resources_plugin_path;
  std::string resource_doc_path;
  std::string smart_substitution_plugin_path;
};

// Appends the pages of a Word document.
class DocxConversion final : public iDocumentConversion {
public:
  // The document outlives the conversion. Nothing is read before the first step.
  DocxConversion(PDFDoc& doc, std::unique_ptr<Filters::Filter> input, const DocxConversionOptions& options);
  ~DocxConversion() override;

  static bool IsDocxExtension(const UString& extension);
  // The whole conversion at once. Throws when it fails.
  static void ConvertFile(PDFDoc& doc, const UString& path, const Convert::Report& report = {});

  State TryConvert() override;
  State Convert() override;
  void Step() override;
  State GetState() const override { return m_state; }
  void Cancel() override { m_run_info.Cancel(); }

  bool IsProgressTracked() const override { return true; }
  double GetProgress() const override { return m_run_info.GetProgress(); }
  UString GetProgressText() const override;
  UString GetErrorText() const override { return m_error_text; }
  std::uint32_t GetMessageCount() const override;
  UString GetMessage(std::uint32_t index) override;

private:
  struct Work;

  void InitIfNeeded();
  void Fail(const std::string& message);
  // The file's bytes; empty when there is none.
  std::vector<std::uint8_t> LoadResource(const std::string& path, const char* default_name);

  PDFDoc& m_doc;
  DocxConversionOptions m_options;
  std::unique_ptr<Filters::Filter> m_input_filter;
  Layout::RunInfo m_run_info;
  // From the first step to the last one.
  std::unique_ptr<Work> mp_work;
  std::uint32_t m_page_count = 0;
  UString m_error_text;
  bool m_is_report_given = false;
  State m_state = e_in_progress;
};

}  // namespace flx::PDF
