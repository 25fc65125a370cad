/*
 * Writes package parts into a ZIP archive or into a folder of files. PartBegin sets up a writer on
 * the archive entry or file, and PartEnd empties its buffer before closing that. DiscardPart works
 * on a part that has ended.
 */
#include "PDF2XPS/Package/PartSink.h"

#include <filesystem>

#include "Common/Exception.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/IO/StdFile.h"
#include "ZIP/ZIPEncode.h"

namespace flx::pdf2xps {
namespace {

using Filters::zipencode::ZIPEncode;

std::string WithoutSlash(const std::string& name) { return name.starts_with('/') ? name.substr(1) : name; }

}  // namespace

bool IsImagePart(const std::string& name) {
  return name.ends_with(".png") || name.ends_with(".jpg") || name.ends_with(".tif");
}

Filters::FilterWriter& ZipPartSink::PartBegin(const std::string& name) {
  m_archive.BeginEntry(WithoutSlash(name), IsImagePart(name) ? ZIPEncode::e_stored : ZIPEncode::e_deflated);
  m_writer = Filters::FilterWriter(m_archive);
  return m_writer;
}

void ZipPartSink::PartEnd() {
  // What is still buffered has to reach the archive before the entry is finished.
  m_writer.ConsumeWindow();
  m_writer = {};
  m_archive.FinishEntry();
}

void ZipPartSink::DiscardPart() {
  m_writer = {};
  m_archive.DiscardEntry();
}

FolderPartSink::~FolderPartSink() = default;

Filters::FilterWriter& FolderPartSink::PartBegin(const std::string& name) {
  m_path = m_folder + WithoutSlash(name);
  std::error_code error;
  std::filesystem::create_directories(std::filesystem::path(m_path).parent_path(), error);
  FLX_CHECK(!error, "Failed to create output directory");
  mp_file =
      std::make_unique<Filters::StdFile>(UString(m_path, UString::e_utf8), Filters::StdFile::e_write_mode);
  // The encoder takes over the file, so resetting mp_file later closes both.
  if (!IsImagePart(name) && !name.ends_with(".otf"))
    mp_file = std::make_unique<Filters::FlateEncode>(std::move(mp_file), -1, /*raw=*/true);
  m_writer = Filters::FilterWriter(*mp_file);
  return m_writer;
}

void FolderPartSink::PartEnd() {
  // Goes through the encoder to the file, and so has to come before the reset.
  m_writer.FlushAll();
  m_writer = {};
  mp_file.reset();
}

void FolderPartSink::DiscardPart() {
  m_writer = {};
  mp_file.reset();
  // The path is kept after PartEnd for this. The file is closed first, since some systems don't
  // remove open ones.
  std::error_code error;
  std::filesystem::remove(m_path, error);
}

}  // namespace flx::pdf2xps
