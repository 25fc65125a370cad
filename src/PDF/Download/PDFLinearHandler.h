#pragma once
#include <atomic>
#include <optional>

#include "PDF/Download/HintTables.h"
#include "PDF/Download/LinearHandler.h"

namespace flx::PDF::Download {

// The handler for PDF files, linearized or not.
class PDFLinearHandler final : public LinearHandler {
public:
  explicit PDFLinearHandler(LinearDownloader& downloader) : m_downloader(downloader) {}

  // The file counts as linearized when this is a sound linearization dictionary for its length.
  void Init(const SDF::Obj& dict, std::uint64_t file_length);
  const LinearizationParams& GetParams() const { return m_params; }
  // Takes the dictionary of the primary hint stream, and the decoded data of both. Throws when they are bad.
  void ReadHintTables(const SDF::Obj& dict, std::span<const std::uint8_t> data);

  bool IsLinearized() const override { return m_is_linearized; }
  bool HintsLoaded() const override { return m_hints_loaded; }
  void SetDocument(SDF::SDFDoc& doc) override;
  std::uint32_t GetPageCount() const override { return m_params.page_count; }
  void OnPageDownloaded(std::uint32_t page) override;
  bool IsReadFromFile() const override { return true; }
  // Those of the first page.
  Rect GetPageBox(std::uint32_t) const override { return m_first_box; }
  Page::Rotate GetPageRotation() const override { return m_first_rotation; }
  std::vector<ByteRange> GetPageRanges(std::uint32_t page) const override {
    return m_tables->GetPageRanges(page);
  }
  ByteRange GetThumbnailRange(std::uint32_t page) const override { return m_tables->GetThumbnailRange(page); }
  ByteRange GetOutlineRange() const override { return m_tables->GetOutlineRange(); }
  ByteRange GetNamedDestsRange() const override { return m_tables->GetNamedDestsRange(); }
  void Invalidate() override { m_is_linearized = false; }
  std::uint32_t GetPageObjNum(std::uint32_t page) const override;
  std::uint32_t GetThumbnailObjNum(std::uint32_t page) const override;

private:
  LinearDownloader& m_downloader;
  LinearizationParams m_params;
  std::atomic<bool> m_is_linearized = false;
  // Publishes the tables, which never change afterwards.
  std::atomic<bool> m_hints_loaded = false;
  std::optional<HintTables> m_tables;
  Rect m_first_box{0, 0, 612, 792};
  Page::Rotate m_first_rotation = Page::e_0;
};

}  // namespace flx::PDF::Download
