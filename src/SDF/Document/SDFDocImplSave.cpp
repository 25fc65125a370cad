#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "Common/Exception.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MappedFile.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/IO/StdFile.h"
#include "Platform/File.h"
#include "SDF/DocImpl.h"
#include "SDF/SignatureRegistry.h"
#include "SDF/TempFile.h"
#include "SDF/Write/AppendedInput.h"
#include "SDF/Write/DocWriter.h"
#include "SDF/Write/FileUpdate.h"

namespace flx::SDF {

namespace {

constexpr std::uint64_t s_buffer_size = 1 << 16;

[[noreturn]] void Fail(const char* function, const std::string& message, const std::string& cause) {
  Common::Exception failure("false", __LINE__, __FILE__, function, message.c_str());
  failure.SetCause("The file can't be saved: " + cause);
  throw failure;
}

// Users see one kind of failure, whatever went wrong.
template <class Function>
auto ReportFailures(const char* function, Function save) {
  const std::string message =
      "An error occurred while trying to save the file.\n\tThe file might be locked, corrupt, or "
      "unavailable.\nDetailed error:\n\t";
  try {
    return save();
  } catch (const Common::Exception& e) {
    Fail(function, message + e.GetMessage(), e.GetCause());
  } catch (const std::exception& e) {
    Fail(function, message + e.what(), e.what());
  } catch (...) {
    Fail(function, "An unknown exception encountered during the file save.", "Unknown error");
  }
}

void CompleteSignatures(DocWriter& writer, const UString& path, Filters::StdFile& output) {
  Filters::MappedFile input(path);
  writer.CompleteSignatures(input, output);
  output.Flush();
}

// Returns the finished file, opened for the document.
std::unique_ptr<Filters::MappedFile> WriteFile(DocWriter& writer, Filters::StdFile& output,
                                               const UString& path, const char* header) {
  writer.WriteDocument(output, header);
  CompleteSignatures(writer, path, output);
  return std::make_unique<Filters::MappedFile>(path);
}

std::unique_ptr<Filters::MemoryFilter> WriteToMemory(DocWriter& writer, std::uint64_t old_size,
                                                     const char* header) {
  constexpr std::uint64_t smallest = 65536;
  auto output = std::make_unique<Filters::MemoryFilter>(old_size + smallest, false);
  if (writer.IsIncremental()) writer.CopyInput(*output);
  writer.WriteDocument(*output, header);
  Filters::ExtBufInputFilter input(output->GetData());
  writer.CompleteSignatures(input, *output);
  output->SetAsInputFilter();
  return output;
}

// Keeps other saves off the file that a document was read from while a new version takes its place, and sees
// to it that the document has all that is in there.
class FileClaim {
public:
  FileClaim(const Filters::Filter* input, const UString& path) {
    const auto* const present = dynamic_cast<const Filters::MappedFile*>(input);
    if (!present || !present->WasAt(path)) return;
    const std::string utf8_path = path.ConvertToUtf8();
    mp_file = Platform::File::Open(utf8_path, Platform::File::e_update);
    // A file that is gone has nothing to lose. Some file systems have no locks.
    const bool is_gone = !mp_file && errno == ENOENT;
    const bool is_free = !mp_file || mp_file->TryLockExclusive() || errno != EWOULDBLOCK;
    CheckUnchanged(is_gone || (is_free && present->IsAt(path) && present->IsIntact()));
  }

private:
  std::unique_ptr<Platform::File> mp_file;
};

std::span<const std::uint8_t> GetSavedBytes(const Filters::MemoryFilter& file, const DocWriter& writer,
                                            std::uint64_t old_size, std::uint32_t flags) {
  const bool only_update = writer.IsIncremental() && (flags & SaveAppendOnly);
  return file.GetData().subspan(only_update ? old_size : 0);
}

// The document reads from the new file from now on, which the input leads to.
void FinishSave(DocImpl& doc, DocWriter& writer, std::unique_ptr<Filters::Filter> input) {
  writer.UpdateDocument();
  doc.ReOpen(std::move(input));
  if (writer.IsCopy()) return;
  doc.GetSignatureRegistry().CommitSave();
  doc.CommitSecurityHandler();
}

void PassOn(std::span<const std::uint8_t> bytes, Filters::Filter& output) {
  Filters::FilterWriter writer(output);
  writer.WriteBuffer(bytes);
  writer.FlushAll();
}

}  // namespace

// --- Files

void DocImpl::Save(const UString& path, std::uint32_t flags, ProgressMonitor* progress, const char* header) {
  ReportFailures("flx::SDF::DocImpl::Save", [&] { SaveToFile(path, flags, progress, header); });
}

void DocImpl::SaveToFile(const UString& path, std::uint32_t flags, ProgressMonitor* progress,
                         const char* header) {
  std::error_code error;
  if (std::filesystem::is_other(path.ConvertToUtf8(), error)) {
    // A device or a pipe. Nothing can be read back from there, and nothing is lost.
    Filters::StdFile output(path, Filters::StdFile::e_write_mode, s_buffer_size);
    return WriteCopy(output, flags, progress, header);
  }
  const auto* const present = dynamic_cast<Filters::MappedFile*>(mp_input.get());
  std::optional<FileClaim> claim(std::in_place, mp_input.get(), path);
  if ((flags & SaveIncremental) && present && present->IsAt(path)) {
    DocWriter writer(*this, flags, progress);
    // Signatures are filled in when the file is complete, and a damaged file has no old end to keep.
    if (writer.IsIncremental() && !mp_signatures->HasPending() && m_xref.GetLastXRefOffset() != 0) {
      FileUpdate update(path, m_xref.GetLastXRefOffset() - m_structure.header_offset);
      writer.WriteDocument(update, header);
      return FinishSave(*this, writer, update.Commit());
    }
  }
  claim.reset();
  if (!SaveAsNewVersion(path, flags, progress, header)) SaveInPlace(path, flags, progress, header);
}

// False when the file can't be replaced but perhaps be written to.
bool DocImpl::SaveAsNewVersion(const UString& path, std::uint32_t flags, ProgressMonitor* progress,
                               const char* header) {
  DocWriter writer(*this, flags, progress);
  const std::unique_ptr<Platform::FileReplacement> replacement =
      Platform::FileReplacement::Create(path.ConvertToUtf8());
  if (!replacement) return false;
  const UString new_path(replacement->GetPath(), UString::e_utf8);
  std::unique_ptr<Filters::MappedFile> input;
  {
    Filters::StdFile output(new_path, Filters::StdFile::e_update_mode, s_buffer_size);
    if (writer.IsIncremental()) writer.CopyInput(output);
    input = WriteFile(writer, output, new_path, header);
  }
  const FileClaim claim(mp_input.get(), path);
  if (!replacement->Commit()) {
    // Files that are mounted by themselves are busy for ever, and some folders let only owners replace a
    // file.
    FLX_CHECK(errno == EBUSY || errno == EPERM, "Error writing to the file");
    return false;
  }
  input->SetFilePath(path);
  FinishSave(*this, writer, std::move(input));
  return true;
}

// The new version is complete elsewhere before the old one is touched.
void DocImpl::SaveInPlace(const UString& path, std::uint32_t flags, ProgressMonitor* progress,
                          const char* header) {
  FLX_CHECK(Platform::File::Open(path.ConvertToUtf8(), Platform::File::e_update), "Unable to open the file");
  DocWriter writer(*this, flags, progress);
  TempFile new_version;
  std::unique_ptr<Filters::MappedFile> input;
  {
    const std::unique_ptr<Filters::StdFile> output = new_version.OpenStdFile();
    if (writer.IsIncremental()) writer.CopyInput(*output);
    input = WriteFile(writer, *output, new_version.CreateName(), header);
  }
  const FileClaim claim(mp_input.get(), path);
  // Should the program end while it writes over the file, this is the only good copy.
  const UString kept_path = new_version.Keep();
  const bool success = new_version.CopyTo(path);
  // The document reads on from the temporary file, which exists as long as it is open.
  if (success) new_version.Remove();
  const UString& saved_path = success ? path : kept_path;
  input->SetFilePath(saved_path);
  FinishSave(*this, writer, std::move(input));
  if (!success) m_last_save_flags = flags;
  FLX_CHECK(success, Common::FailureText(saved_path.ConvertToAscii(),
                                         "Its new version is " + saved_path.ConvertToUtf8()));
}

// --- Memory and filters

std::span<const std::uint8_t> DocImpl::Save(std::uint32_t flags, ProgressMonitor* progress,
                                            const char* header) {
  return ReportFailures("flx::SDF::DocImpl::Save", [&] { return SaveToMemory(flags, progress, header); });
}

std::span<const std::uint8_t> DocImpl::SaveToMemory(std::uint32_t flags, ProgressMonitor* progress,
                                                    const char* header) {
  DocWriter writer(*this, flags, progress);
  const std::uint64_t old_size = GetFileSize();
  std::unique_ptr<Filters::MemoryFilter> file = WriteToMemory(writer, old_size, header);
  const std::span<const std::uint8_t> bytes = GetSavedBytes(*file, writer, old_size, flags);
  FinishSave(*this, writer, std::move(file));
  return bytes;
}

void DocImpl::Save(Filters::Filter& output, std::uint32_t flags, ProgressMonitor* progress,
                   const char* header) {
  ReportFailures("flx::SDF::DocImpl::Save", [&] { SaveThroughMemory(output, flags, progress, header); });
}

void DocImpl::SaveThroughMemory(Filters::Filter& output, std::uint32_t flags, ProgressMonitor* progress,
                                const char* header) {
  DocWriter writer(*this, flags, progress);
  const std::uint64_t old_size = GetFileSize();
  // Signatures are filled in when the file is complete, and a download ends with the save.
  if (writer.IsIncremental() && (flags & SaveAppendOnly) && !mp_signatures->HasPending() &&
      !mp_input_download) {
    UpdateBuffer update(old_size);
    writer.WriteDocument(update, header);
    auto input = std::make_unique<AppendedInput>(*mp_input, old_size, update.GetData());
    PassOn(update.GetData(), output);
    return FinishSave(*this, writer, std::move(input));
  }
  std::unique_ptr<Filters::MemoryFilter> file = WriteToMemory(writer, old_size, header);
  PassOn(GetSavedBytes(*file, writer, old_size, flags), output);
  FinishSave(*this, writer, std::move(file));
}

void DocImpl::SaveCopy(Filters::Filter& output, std::uint32_t flags, ProgressMonitor* progress,
                       const char* header) {
  ReportFailures("flx::SDF::DocImpl::SaveCopy", [&] { WriteCopy(output, flags, progress, header); });
}

void DocImpl::WriteCopy(Filters::Filter& output, std::uint32_t flags, ProgressMonitor* progress,
                        const char* header) {
  DocWriter writer(*this, flags, progress);
  const std::uint64_t old_size = GetFileSize();
  if (mp_signatures->HasPending()) {
    const std::unique_ptr<Filters::MemoryFilter> file = WriteToMemory(writer, old_size, header);
    return PassOn(GetSavedBytes(*file, writer, old_size, flags), output);
  }
  if (!writer.IsIncremental()) return writer.WriteDocument(output, header);
  if (!(flags & SaveAppendOnly)) writer.CopyInput(output);
  UpdateBuffer update(old_size);
  writer.WriteDocument(update, header);
  PassOn(update.GetData(), output);
}

void DocImpl::Save2(std::unique_ptr<Filters::Filter> output, std::uint32_t flags, ProgressMonitor* progress,
                    const char* header) {
  ReportFailures("flx::SDF::DocImpl::Save2", [&] {
    const bool is_file = dynamic_cast<Filters::StdFile*>(output.get()) && !output->GetFilePath().IsEmpty();
    const bool is_memory = dynamic_cast<Filters::MemoryFilter*>(output.get()) != nullptr;
    // Nothing else can be read back.
    if (!is_file && !is_memory) return SaveThroughMemory(*output, flags, progress, header);
    // The document may still be reading from that file.
    if (is_file && mp_input && Filters::StdFile::Equivalent(mp_input->GetFilePath(), output->GetFilePath()))
      return SaveToFile(output->GetFilePath(), flags, progress, header);

    DocWriter writer(*this, flags, progress);
    if (writer.IsIncremental() && !(flags & SaveAppendOnly)) writer.CopyInput(*output);
    writer.WriteDocument(*output, header);
    if (is_memory) {
      auto& memory = static_cast<Filters::MemoryFilter&>(*output);
      Filters::ExtBufInputFilter input(memory.GetData());
      writer.CompleteSignatures(input, memory);
      memory.SetAsInputFilter();
      return FinishSave(*this, writer, std::move(output));
    }
    // The output itself may only be able to append.
    Filters::StdFile file(output->GetFilePath(), Filters::StdFile::e_update_mode);
    CompleteSignatures(writer, output->GetFilePath(), file);
    FinishSave(*this, writer, std::make_unique<Filters::MappedFile>(output->GetFilePath()));
  });
}

}  // namespace flx::SDF
