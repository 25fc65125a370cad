/*
 * Runs one script of writes, reads and refusals against a stream in memory and a stream of a file,
 * so that the two behave alike. The script leaves "Jello" behind, which the file test reads again
 * through a new stream. GetFailure turns exceptions into codes that can be compared.
 */
#include <folivex/Runtime/Streams.h>

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include <folivex/Runtime/Storage.h>

#include "Platform/Scratch.h"

namespace folivex {
namespace {

std::span<const std::uint8_t> Bytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

std::string ReadAll(IRandomAccessStream& stream) {
  // ReadAt leaves the stream's own position alone. Bytes that it did not deliver would stay blanks
  // and show in the comparison.
  std::string text(stream.GetSize(), ' ');
  stream.ReadAt(0, {reinterpret_cast<std::uint8_t*>(text.data()), text.size()});
  return text;
}

template <class F>
HResult GetFailure(F call) {
  try {
    call();
    return S_OK;
  } catch (const Exception& failure) {
    return failure.GetHResult();
  }
}

void TryWritableStream(const Ref<IRandomAccessStream>& stream) {
  EXPECT_TRUE(stream->CanWrite());
  stream->Write(Bytes("Hello"));
  // Bytes 5 and 6 were never written and must read as zeros, and the position stays at 5.
  stream->WriteAt(7, Bytes("you"));
  EXPECT_EQ(stream->GetPosition(), 5U);
  EXPECT_EQ(ReadAll(*stream), std::string_view("Hello\0\0you", 10));

  const Ref<IInputStream> rest = stream->GetInputStreamAt(7);
  EXPECT_EQ(rest->ReadAsync(100)->Get()->GetSize(), 3U);
  const Ref<IRandomAccessStream> clone = stream->CloneStream();
  EXPECT_EQ(clone->GetPosition(), 0U);
  // The clone shares the data, so this turns the Hello of the stream into Jello as well.
  clone->Write(Bytes("J"));
  stream->SetSize(5);
  stream->Flush();
  EXPECT_EQ(ReadAll(*clone), "Jello");
  std::uint8_t byte;
  EXPECT_EQ(stream->ReadAt(5, {&byte, 1}), 0U);
  EXPECT_EQ(stream->ReadAt(~std::uint64_t{0}, {&byte, 1}), 0U);
  // This offset is the largest there is, and two bytes more would wrap round to 1.
  EXPECT_NE(GetFailure([&] { stream->WriteAt(~std::uint64_t{0}, Bytes("ab")); }), S_OK);
  EXPECT_NE(GetFailure([&] { stream->SetSize(~std::uint64_t{0}); }), S_OK);
  EXPECT_EQ(ReadAll(*stream), "Jello");
}

TEST(Streams, MemoryKeepsWhatIsWritten) {
  const Ref<IRandomAccessStream> stream = InMemoryRandomAccessStream::New("image/png");
  TryWritableStream(stream);
  EXPECT_EQ(stream->GetContentType(), String("image/png"));
  EXPECT_TRUE(stream->CloneStream()->GetContentType().IsEmpty());
}

TEST(Streams, FilesKeepWhatIsWritten) {
  const flx::Scratch scratch;
  const Ref<StorageFolder> folder = StorageFolder::New(scratch.Path("."));
  const Ref<StorageFile> file = folder->GetFile("s\u00E9jour.bin");
  EXPECT_EQ(file->GetName(), String("s\u00E9jour.bin"));
  constexpr HResult not_found = 0x80070002;
  // Opening to read does not create the file, whereas opening to write below does.
  EXPECT_EQ(GetFailure([&] { file->Open(FileAccessMode::e_read); }), not_found);
  TryWritableStream(file->Open(FileAccessMode::e_read_write));

  const Ref<IRandomAccessStream> reader = StorageFile::New(file->GetPath())->Open(FileAccessMode::e_read);
  EXPECT_EQ(ReadAll(*reader), "Jello");
  EXPECT_EQ(GetFailure([&] { reader->Write(Bytes("x")); }), E_ACCESSDENIED);
  EXPECT_EQ(GetFailure([&] { reader->SetSize(0); }), E_ACCESSDENIED);
  // Names that climb out of the folder or start at the root are refused by GetFile itself.
  for (const char* const name : {"", "..", "../other", "/etc/passwd"})
    EXPECT_EQ(GetFailure([&] { folder->GetFile(name); }), E_INVALIDARG) << name;
}

}  // namespace
}  // namespace folivex
