#pragma once
#include <memory>
#include <string>

#include "Filters/FilterWriter.h"

namespace flx::Filters::zipencode {
class ZIPEncode;
}

namespace flx::pdf2xps {

// Where the parts of a package go. One part is open at a time.
class PartSink {
public:
  virtual ~PartSink() = default;
  // Opens the next part. What is written until PartEnd becomes its data. A leading "/" doesn't count.
  virtual Filters::FilterWriter& PartBegin(const std::string& name) = 0;
  virtual void PartEnd() = 0;
  // Takes the last part back.
  virtual void DiscardPart() = 0;
};

// One archive. Images are stored, since they are compressed already.
class ZipPartSink final : public PartSink {
public:
  // The archive must outlive the sink.
  explicit ZipPartSink(Filters::zipencode::ZIPEncode& archive) : m_archive(archive) {}

  Filters::FilterWriter& PartBegin(const std::string& name) override;
  void PartEnd() override;
  void DiscardPart() override;

private:
  Filters::zipencode::ZIPEncode& m_archive;
  Filters::FilterWriter m_writer;
};

// A file for each part, in a folder of its own name. All but images and fonts are raw deflated data, as in an
// archive.
class FolderPartSink final : public PartSink {
public:
  // In UTF-8, with a "/" at the end.
  explicit FolderPartSink(std::string folder) : m_folder(std::move(folder)) {}
  ~FolderPartSink() override;

  Filters::FilterWriter& PartBegin(const std::string& name) override;
  void PartEnd() override;
  void DiscardPart() override;

private:
  std::string m_folder;
  std::string m_path;
  std::unique_ptr<Filters::Filter> mp_file;
  Filters::FilterWriter m_writer;
};

// By the extension of the part's name.
bool IsImagePart(const std::string& name);

}  // namespace flx::pdf2xps
