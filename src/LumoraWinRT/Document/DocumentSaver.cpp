/*
 * Saves or copies a document to a path, a storage file, an app's stream or a buffer. The
 * constructor waits for a running download, takes the lock and checks that the remembered target
 * still fits what the document reads from. Saves then write the new version, make the document
 * read from it and record the target for the next SaveInPlace. Copies go through CopyTo, but turn
 * into saves when they would overwrite the document's own source. Streams are the delicate case,
 * since the document may be reading from the very stream that is to be written.
 */
#include "LumoraWinRT/Document/DocumentSaver.h"

#include <exception>
#include <utility>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MappedFile.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/IO/StdFile.h"
#include "Filters/IO/ThreadSafeFilter.h"
#include "LumoraWinRT/Base/Frame.h"
#include "LumoraWinRT/Document/DownloadWait.h"
#include "LumoraWinRT/Streams/StreamFilters.h"
#include "Platform/File.h"
#include "Platform/Runtime/FileStream.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"
#include "SDF/TempFile.h"

namespace folivex::Internal {

namespace {

// Apps can't ask for an update alone: they don't know when one is possible.
std::uint32_t CleanFlags(std::uint32_t flags) { return flags & ~std::uint32_t{flx::SDF::SaveAppendOnly}; }

// Called while m_lock is being initialized, so the wait is over before the lock is taken.
flx::SDF::SDFDoc& AwaitDownload(flx::SDF::SDFDoc& doc) {
  WaitForDownload(doc, Frame::GetCurrent().GetBlockedFlag());
  return doc;
}

// The stream whose bytes these are.
Ref<IRandomAccessStream> GetBaseStream(Ref<IRandomAccessStream> stream) {
  // Positioned streams can be nested, so this goes on until the innermost one. Comparing two
  // results then tells whether the bytes are the same, whatever the positions.
  while (const Ref<PositionedStream> positioned = stream.As<PositionedStream>())
    stream = positioned->GetStream();
  return stream;
}

// Empty unless the stream belongs to a file.
std::string GetStreamPath(const Ref<IRandomAccessStream>& stream) {
  const Ref<FileStream> file = GetBaseStream(stream).As<FileStream>();
  return file ? file->GetPath() : std::string();
}

// The stream that a document reads from, or null.
Ref<IRandomAccessStream> GetInputStream(const flx::Filters::Filter* input) {
  // The core wraps the reader when it opens the document.
  if (const auto* const wrapper = dynamic_cast<const flx::Filters::ThreadSafeFilter*>(input))
    input = &wrapper->GetBaseFilter();
  const auto* const reader = dynamic_cast<const StreamReader*>(input);
  return reader ? GetBaseStream(reader->GetStream()) : nullptr;
}

[[noreturn]] void ThrowNotWritable(const char* condition, const char* message) {
  throw flx::Common::Exception(condition, __LINE__, __FILE__, "folivex::PDF::PDFDoc::SaveAsync", message);
}

// Leaves nothing of what the stream held before.
void CopyIntoStream(flx::Filters::Filter& source, const Ref<IRandomAccessStream>& stream) {
  StreamWriter output(stream, 0);
  flx::Filters::FilterReader reader(source);
  flx::Filters::FilterWriter writer(output);
  writer.WriteFilter(reader);
  // Must come before Tell, so that the bytes still in the writer's buffer are counted.
  writer.Flush();
  // Cuts off the rest of a longer old file: after 600 new bytes in a stream of 900, Tell gives 600
  // and the last 300 go.
  stream->SetSize(output.Tell());
  stream->Flush();
}

}  // namespace

DocumentSaver::DocumentSaver(flx::SDF::SDFDoc& doc, SaveTarget& target, std::string header)
    : m_doc(doc),
      m_impl(doc.GetImpl()),
      m_target(target),
      m_header(std::move(header)),
      m_lock(AwaitDownload(doc)) {
  const flx::Filters::Filter* const input = m_impl.GetInput();
  // A new input may have the address of an old one, and nothing may be appended to the wrong file.
  const bool is_stream = m_target.kind == SaveTarget::e_stream && !m_target.is_stream_broken;
  // The target stays when the input is the same and, for a stream, really reads from a stream. A
  // broken stream is excused from the second test, because the document then reads from its new
  // version elsewhere.
  if (input == m_target.input && (!is_stream || GetInputStream(input))) return;
  SetTarget(input && !input->GetFilePath().IsEmpty() ? SaveTarget::e_path : SaveTarget::e_none);
}

const char* DocumentSaver::ChooseHeader(std::uint32_t flags) const {
  if (!m_header.empty()) return m_header.c_str();
  // Object streams came with PDF 1.5, so only a file without them can call itself 1.4.
  return flags & flx::SDF::SaveNoObjectStreams ? "%PDF-1.4" : "%PDF-1.7";
}

void DocumentSaver::SetTarget(SaveTarget::Kind kind, const Ref<IRandomAccessStream>& stream) {
  // Assigning the whole struct also clears is_stream_broken. The input is noted as it is now, so
  // this has to come after the document has changed to its new input.
  m_target = {kind, stream, m_impl.GetInput()};
}

void DocumentSaver::ReadFrom(const Ref<IRandomAccessStream>& stream, const flx::UString& name) {
  m_impl.ReOpen(std::make_unique<StreamReader>(stream, name));
  SetTarget(SaveTarget::e_stream, stream);
}

void DocumentSaver::SaveInPlace(std::uint32_t flags) {
  flags = CleanFlags(flags);
  const flx::UString path = m_impl.GetInput() ? m_impl.GetInput()->GetFilePath() : flx::UString();
  if (m_target.kind == SaveTarget::e_stream) {
    const Ref<IRandomAccessStream> stream = m_target.stream;
    if (!stream->CanWrite())
      ThrowNotWritable(
          "(filterImpl != NULL) && filterImpl->HasWritePermissions()",
          "Cannot save to the source document. The source document may not have a write permission.");
    // Appending needs exactly the incremental flag, as any other one asks for more than an update.
    // The sizes must agree too: if the document knows 1000 bytes and the stream has 1200, somebody
    // changed it, and it is written anew.
    const bool can_append = flags == flx::SDF::SaveIncremental && !m_target.is_stream_broken &&
                            m_impl.CanSaveIncrementally() && stream->GetSize() == m_impl.GetFileSize();
    if (can_append) return AppendTo(stream);
    // After a failed copy, the input may be the temporary file that was kept, and its path must
    // not become the stream's name.
    return SaveToStream(stream, flags, m_target.is_stream_broken ? flx::UString() : path);
  }
  if (m_target.kind == SaveTarget::e_storage_file) return SaveToStorageFile(path, flags);
  if (m_target.kind == SaveTarget::e_none)
    ThrowNotWritable("HAS_WRITE_PERMISSIONS",
                     "The document has no place to save to yet: give SaveAsync a path");
  constexpr std::uint32_t full_save = flx::SDF::SaveRemoveUnused | flx::SDF::SaveLinearized;
  // A save in place to a path is an update, which can neither remove unused objects nor linearize,
  // so these two flags give way to the incremental one.
  SaveToPath(path, (flags & ~full_save) | flx::SDF::SaveIncremental);
}

void DocumentSaver::AppendTo(const Ref<IRandomAccessStream>& stream) {
  // Fetched before the save, because ReadFrom replaces the input that knows the name.
  const flx::UString name = m_impl.GetInput()->GetFilePath();
  const std::uint64_t old_size = stream->GetSize();
  try {
    StreamWriter output(stream, old_size);
    m_doc.Save(output, flx::SDF::SaveIncremental | flx::SDF::SaveAppendOnly, nullptr, "%PDF-1.7");
  } catch (...) {
    const std::exception_ptr failure = std::current_exception();
    try {
      // The update only adds bytes behind old_size, so cutting there brings the old file back:
      // 1000 bytes that had grown to 1200 are 1000 again.
      stream->SetSize(old_size);
    } catch (const std::exception&) {
      // The first failure tells more.
    }
    std::rethrow_exception(failure);
  }
  ReadFrom(stream, name);
}

void DocumentSaver::SaveToPath(const flx::UString& path, std::uint32_t flags) {
  m_doc.Save(path, CleanFlags(flags), nullptr, ChooseHeader(flags));
  SetTarget(SaveTarget::e_path);
}

void DocumentSaver::SaveToStorageFile(const flx::UString& path, std::uint32_t flags) {
  SaveToPath(path, flags);
  // SaveToPath has just recorded a plain path, so the kind is corrected afterwards.
  SetTarget(SaveTarget::e_storage_file);
}

// The new version is complete elsewhere before the stream is touched, which the document may be reading.
void DocumentSaver::SaveToStream(const Ref<IRandomAccessStream>& stream, std::uint32_t flags,
                                 const flx::UString& name) {
  const flx::UString old_name = m_impl.GetFileName();
  // Has to live until the copy is done, since the document reads from this file in the meantime.
  flx::SDF::TempFile file;
  const bool has_file = file.HasFolder();
  if (has_file) {
    file.OpenTempFile();
    m_doc.Save(file.CreateName(), CleanFlags(flags), nullptr, ChooseHeader(flags));
  } else {
    m_doc.Save(CleanFlags(flags), nullptr, ChooseHeader(flags));
  }
  // Saving to the temporary file may have changed the name, which shouldn't show in the document.
  m_impl.SetFileName(old_name);
  try {
    CopyIntoStream(*m_impl.CreateInputIterator(), stream);
  } catch (const std::exception& failure) {
    // The document goes on reading from the new version, which is the only good one.
    std::string message = failure.what();
    if (has_file) {
      // Keeps the file beyond the life of the TempFile object, as the document still needs it. The
      // input learns the path that Keep returns, and the message tells it to the app.
      const flx::UString kept_path = file.Keep();
      if (auto* const input = dynamic_cast<flx::Filters::MappedFile*>(m_impl.GetInput()))
        input->SetFilePath(kept_path);
      message += "\nThe document was saved as " + kept_path.ConvertToUtf8();
    }
    SetTarget(SaveTarget::e_stream, stream);
    // Set after SetTarget, which clears it. The next SaveInPlace then writes the whole stream
    // instead of appending to a damaged one.
    m_target.is_stream_broken = true;
    throw flx::Common::Exception("false", __LINE__, __FILE__, "folivex::PDF::PDFDoc::SaveAsync",
                                 message.c_str());
  }
  ReadFrom(stream, name);
}

void DocumentSaver::CopyTo(flx::Filters::Filter& output, std::uint32_t flags) {
  auto* const writer = dynamic_cast<StreamWriter*>(&output);
  const Ref<IRandomAccessStream> replaced = writer ? writer->FindReplacedStream() : nullptr;
  // Writing straight over the source would destroy what the document still has to read. It is
  // saved there instead, and the writer moves to the end as if it had written the bytes itself.
  if (replaced && IsSource(replaced)) {
    SaveToStream(replaced, flags, {});
    return writer->MoveToEnd();
  }
  m_impl.SaveCopy(output, CleanFlags(flags), nullptr, ChooseHeader(flags));
  // Readers start at the end, where an older and longer file would still have its own.
  if (writer) writer->Truncate();
  flx::Filters::FlushFilterChain(output);
}

Ref<Buffer> DocumentSaver::CopyToBuffer(std::uint32_t flags) {
  flx::Filters::MemoryFilter output(0, false);
  CopyTo(output, flags);
  return Make<Buffer>(output.GetData());
}

bool DocumentSaver::IsSource(const std::string& path) const {
  // Streams that belong to no file have an empty path, and two of those must not count as the same
  // file.
  if (path.empty()) return false;
  const flx::Filters::Filter* const input = m_impl.GetInput();
  if (const Ref<IRandomAccessStream> stream = GetInputStream(input))
    return flx::Platform::IsSameFile(path, GetStreamPath(stream));
  return input && flx::Platform::IsSameFile(path, input->GetFilePath().ConvertToUtf8());
}

bool DocumentSaver::IsSource(const Ref<IRandomAccessStream>& stream) const {
  // Two different streams can be open on one file, so the paths are compared when the streams
  // differ.
  return GetInputStream(m_impl.GetInput()) == GetBaseStream(stream) || IsSource(GetStreamPath(stream));
}

void DocumentSaver::CopyToStorageFile(const flx::UString& path, std::uint32_t flags) {
  const std::string target = path.ConvertToUtf8();
  if (IsSource(target)) return SaveToStorageFile(path, flags);
  // The copy goes to the replacement's own path, and the target changes only with Commit. If there
  // is no replacement or Commit fails, the code below makes the copy again.
  if (const auto replacement = flx::Platform::FileReplacement::Create(target)) {
    flx::Filters::StdFile output(flx::UString(replacement->GetPath(), flx::UString::e_utf8),
                                 flx::Filters::StdFile::e_update_mode, 1 << 16);
    CopyTo(output, flags);
    if (replacement->Commit()) return;
  }
  // What can't be replaced is written to, once the copy is complete.
  flx::SDF::TempFile copy;
  CopyTo(*copy.OpenStdFile(), flags);
  const bool is_copied = copy.CopyTo(path);
  FLX_CHECK(is_copied, copy.GetErrorMessage().ConvertToUtf8());
}

void DocumentSaver::CopyToStream(const Ref<IRandomAccessStream>& stream, std::uint32_t flags,
                                 const flx::UString& name) {
  // CopyTo would notice the source too, but would save it without a name. Testing here first keeps
  // the name, which an ordinary copy has no use for.
  if (IsSource(stream)) return SaveToStream(stream, flags, name);
  StreamWriter output(stream, 0);
  CopyTo(output, flags);
}

}  // namespace folivex::Internal
