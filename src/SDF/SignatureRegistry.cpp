/*
 * Signs a document as part of saving it, in steps that depend on their order. BeginSave clears the
 * state of the last save, and WriteSignatureDict then writes each pending dictionary with blank
 * room for its byte range and signature. Once the whole file is out, WriteByteRanges fills in the
 * ranges, WriteSignatures digests them and fills in the signatures, and CommitSave brings the
 * objects in memory into line. The steps share m_signatures, keyed by the direct dictionary, and
 * m_byte_ranges, which is the same for all signatures of a save.
 */
#include "SDF/SignatureRegistry.h"

#include <algorithm>
#include <array>
#include <utility>

#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "SDF/DocImpl.h"
#include "SDF/Indirect.h"
#include "SDF/SaveRecord.h"
#include "SDF/SignatureHandler.h"

namespace flx::SDF {

namespace {

// A signature made later can be a little longer: the time and the key's numbers vary in length.
constexpr std::size_t s_spare_bytes = 64;
constexpr std::size_t s_digest_piece = 4096;
// Ten digits are reserved for each number. A longer one fits only where others leave digits over,
// which WriteByteRanges checks.
constexpr std::string_view s_widest_number = "4294967295";
constexpr int s_max_field_depth = 100;

// How many bytes a handler's signatures take.
std::size_t MeasureSignature(SignatureHandler& handler) {
  // The size is found by really signing a few bytes. The Reset calls around this keep the sample
  // and any earlier data apart.
  constexpr std::array<std::uint8_t, 8> sample = {4, 5, 6, 7, 8, 9, 10, 11};
  handler.Reset();
  handler.AppendData(sample);
  const std::size_t size = handler.CreateSignature().size();
  handler.Reset();
  return size;
}

// The ranges {0, 200} and {300, 700} become "[0 200 300 700]". A text longer than the bracket
// means that a range came before.
std::string FormatByteRanges(const std::vector<SignatureRegistry::ByteRange>& ranges) {
  std::string text = "[";
  for (const auto& range : ranges) {
    if (text.size() > 1) text += ' ';
    text += std::to_string(range.offset) + ' ' + std::to_string(range.length);
  }
  return text + ']';
}

// The full name of the field with this value, for messages.
std::string FindFieldName(const Obj& signature_dict) {
  const XRefTable& xref = signature_dict.GetOwner()->GetDocImpl().GetXRefTable();
  const auto has_signature = [&](const Obj* target) {
    if (!target || !target->IsDict()) return false;
    const Obj* const value = target->FindObj(e_V);
    return value && value->IsEqual(&signature_dict);
  };
  const Obj* field = nullptr;
  for (std::size_t i = 1; i < xref.Size() && !field; ++i) {
    const Indirect* const entry = xref.FindMade(i);
    if (entry && has_signature(entry->GetTarget())) field = entry;
  }
  std::string name;
  // Climbs from the field to its ancestors and puts each partial name in front, so "sig" under
  // "form" gives "form.sig". Levels without a name add nothing, and the depth limit ends a loop of
  // parents.
  for (int depth = 0; field && field->IsDict() && depth < s_max_field_depth; ++depth) {
    if (const Obj* const part = field->FindObj(e_T); part && part->IsString()) {
      UString text;
      part->GetAsPDFText(text);
      name.insert(0, text.ConvertToUtf8() + (name.empty() ? "" : "."));
    }
    field = field->FindObj(e_Parent);
  }
  return name.empty() ? "object " + std::to_string(signature_dict.GetObjNum()) : "field \"" + name + '"';
}

}  // namespace

SignatureRegistry::SignatureRegistry() = default;
SignatureRegistry::~SignatureRegistry() = default;

SignatureHandlerId SignatureRegistry::AddSignatureHandler(std::unique_ptr<SignatureHandler> handler) {
  // The id is the handler's address, so adding the same handler again gives the same id.
  const auto id = reinterpret_cast<SignatureHandlerId>(handler.get());
  const auto [entry, is_new] = m_handlers.try_emplace(id);
  if (is_new) {
    entry->second = std::move(handler);
  } else {
    static_cast<void>(handler.release());  // The registry owns it already.
  }
  return id;
}

SignatureHandler* SignatureRegistry::GetSignatureHandler(SignatureHandlerId id) const {
  const auto found = m_handlers.find(id);
  return found == m_handlers.end() ? nullptr : found->second.get();
}

void SignatureRegistry::RemoveSignatureHandler(SignatureHandlerId id) {
  // A handler added later may get the same id.
  std::erase_if(m_signatures, [&](const auto& entry) { return entry.second.handler_id == id; });
  m_handlers.erase(id);
}

void SignatureRegistry::AssignHandler(Obj* signature_dict, SignatureHandlerId id) {
  Obj* const dict = signature_dict->GetDirect();
  // The save writes the dictionary through its indirect object, and takes its number and modified
  // state from there.
  FLX_CHECK(dict->GetOwner() && dict->GetOwner()->GetTarget() == dict,
            "A signature dictionary must be an indirect object");
  // A fresh record also forgets that the dictionary was signed, so the next save signs it again.
  Signature& signature = m_signatures[dict] = Signature();
  signature.handler_id = id;
  dict->SetModified(true);
}

// The save and HasPending follow the stored addresses, so an entry must not outlast its
// dictionary.
void SignatureRegistry::RemoveSignatureDict(const Obj* signature_dict) {
  if (!m_signatures.empty()) m_signatures.erase(signature_dict->GetDirect(false));
}

// --- A save

void SignatureRegistry::BeginSave(bool incremental) {
  m_incremental = incremental;
  m_byte_ranges.clear();
  // A length of zero means that nothing was written for the signature in this save, and the later
  // steps skip it.
  for (auto& [dict, signature] : m_signatures) {
    signature.contents = signature.byte_range = {};
    signature.room = 0;
    signature.bytes.clear();
  }
}

// A full save writes everything anew, so earlier signatures have to be made again. An incremental
// one leaves a signed dictionary alone unless it was modified.
bool SignatureRegistry::IsPending(const Indirect& obj, const Signature& signature) const {
  return (!m_incremental || !signature.is_signed || obj.IsModified()) &&
         GetSignatureHandler(signature.handler_id) != nullptr;
}

bool SignatureRegistry::IsPending(const Indirect& obj) const {
  const auto found = m_signatures.find(obj.GetTarget());
  return found != m_signatures.end() && IsPending(obj, found->second);
}

bool SignatureRegistry::HasPending() const {
  return std::any_of(m_signatures.begin(), m_signatures.end(),
                     [&](const auto& entry) { return IsPending(*entry.first->GetOwner(), entry.second); });
}

// False means that nothing was written, and the object is left to the caller.
bool SignatureRegistry::WriteSignatureDict(Filters::FilterWriter& writer, Indirect& obj) {
  if (!IsPending(obj)) return false;
  const Obj& dict = *obj.GetTarget();
  Signature& signature = m_signatures[&dict];

  const std::uint64_t offset = writer.Tell();
  writer.WriteUInt64(obj.GetObjNum());
  writer.WriteUChar(' ');
  writer.WriteUInt64(obj.GetGenNum());
  writer.WriteLine(" obj");
  writer.WriteString("<<");
  // Both are written, in the order of the keys, whether the dictionary has them or not.
  const Name reserved[] = {e_ByteRange, e_Contents};
  // Merges the two reserved keys into the sorted ones. With the keys Contents and Filter,
  // ByteRange is written on reaching Contents, whose old value is skipped, and the room for
  // Contents on reaching Filter.
  const Name* next = std::begin(reserved);
  for (DictIterator entry = dict.DictBegin(); entry != dict.DictEnd(); ++entry) {
    for (; next != std::end(reserved) && next->Compare(entry.Key()) < 0; ++next)
      WriteEntry(writer, *next, nullptr, signature);
    const bool is_reserved = next != std::end(reserved) && next->Compare(entry.Key()) == 0;
    if (!is_reserved) WriteEntry(writer, entry.Key(), entry.Value(), signature);
  }
  for (; next != std::end(reserved); ++next) WriteEntry(writer, *next, nullptr, signature);
  writer.WriteLine(">>");
  writer.WriteLine("endobj");
  writer.Flush();

  if (SaveRecord* const record = obj.GetDocImpl().GetSaveRecord())
    record->AddObj(obj, Indirect::e_in_use, offset, obj.GetGenNum());
  return true;
}

// Without a value, writes room for the one that comes after the save.
void SignatureRegistry::WriteEntry(Filters::FilterWriter& writer, const Name& key, const Obj* value,
                                   Signature& signature) {
  key.Write(writer);
  writer.WriteUChar(' ');
  if (value) return value->Write(writer);

  const std::uint64_t offset = writer.Tell();
  if (key.Compare(e_Contents) == 0) {
    if (signature.room == 0)
      signature.room = MeasureSignature(*GetSignatureHandler(signature.handler_id)) + s_spare_bytes;
    writer.WriteUChar('<');
    // Each byte takes two digits, so a room of 1064 bytes fills 2130 characters with the angle
    // brackets. The place includes the brackets, which the ranges therefore leave out too.
    writer.WriteHex(std::vector<std::uint8_t>(signature.room));
    writer.WriteUChar('>');
    signature.contents = {offset, writer.Tell() - offset};
  } else {
    writer.WriteUChar('[');
    writer.WriteString(s_widest_number);
    // N signatures leave at most N gaps and so N + 1 ranges, or 2N + 2 numbers, the first of which
    // is written above. One signature gets four numbers in 45 characters.
    for (std::size_t i = 0; i < 2 * m_signatures.size() + 1; ++i) {
      writer.WriteUChar(' ');
      writer.WriteString(s_widest_number);
    }
    writer.WriteUChar(']');
    signature.byte_range = {offset, writer.Tell() - offset};
  }
}

void SignatureRegistry::WriteByteRanges(Filters::FilterWriter& writer) {
  std::vector<Place> gaps;
  for (const auto& [dict, signature] : m_signatures) {
    if (signature.contents.length) gaps.push_back(signature.contents);
  }
  if (gaps.empty()) return;
  // The map goes by address, not by place in the file, while the ranges must ascend.
  std::sort(gaps.begin(), gaps.end(), [](const Place& a, const Place& b) { return a.offset < b.offset; });

  writer.FlushAll();
  writer.Seek(0, Filters::Filter::e_end);
  const std::uint64_t file_size = writer.Tell();
  m_byte_ranges.clear();
  std::uint64_t start = 0;
  // The ranges are what lies between the gaps. With 1000 bytes and one gap of 100 at 200, they are
  // {0, 200} and {300, 700}. Signatures kept from an earlier save are no gaps and get signed like
  // other bytes.
  for (const Place& gap : gaps) {
    m_byte_ranges.push_back({start, gap.offset - start});
    start = gap.offset + gap.length;
  }
  m_byte_ranges.push_back({start, file_size - start});

  std::string text = FormatByteRanges(m_byte_ranges);
  for (const auto& [dict, signature] : m_signatures) {
    if (!signature.byte_range.length) continue;
    FLX_CHECK(text.size() <= signature.byte_range.length,
              "The byte range does not fit the signature of " + FindFieldName(*dict));
    // Spaces fill the reserved width, so no later byte moves. The array lies within the signed
    // bytes and must be final before WriteSignatures digests them.
    text.resize(signature.byte_range.length, ' ');
    writer.Seek(static_cast<std::int64_t>(signature.byte_range.offset), Filters::Filter::e_begin);
    writer.WriteString(text);
  }
  writer.Flush();
}

std::uint64_t SignatureRegistry::DigestByteRanges(Filters::FilterReader& reader,
                                                  const std::vector<ByteRange>& ranges,
                                                  SignatureHandler& handler) {
  std::uint64_t total = 0;
  std::array<std::uint8_t, s_digest_piece> piece;
  for (const ByteRange& range : ranges) {
    reader.Seek(static_cast<std::int64_t>(range.offset), Filters::Filter::e_begin);
    for (std::uint64_t left = range.length; left > 0;) {
      const std::size_t size =
          reader.Read(std::span(piece).first(std::min<std::uint64_t>(left, piece.size())));
      // An early end leaves the total short, which WriteSignatures takes as a failure.
      if (size == 0) break;
      FLX_CHECK(handler.AppendData(std::span(piece).first(size)), "The signature handler refused the data");
      left -= size;
      total += size;
    }
  }
  return total;
}

void SignatureRegistry::WriteSignatures(Filters::FilterReader& reader, Filters::FilterWriter& writer) {
  if (m_byte_ranges.empty()) return;
  std::uint64_t signed_size = 0;
  for (const ByteRange& range : m_byte_ranges) signed_size += range.length;

  reader.Flush();
  // What is still buffered must reach the file before the reader digests it.
  writer.FlushAll();
  // Every signature covers the same ranges, which leave out the contents of all of them. Filling
  // one in thus doesn't change what the next one digests.
  for (auto& [dict, signature] : m_signatures) {
    if (!signature.contents.length) continue;
    SignatureHandler& handler = *GetSignatureHandler(signature.handler_id);
    handler.Reset();
    FLX_CHECK(DigestByteRanges(reader, m_byte_ranges, handler) == signed_size,
              "The saved file could not be read back to sign it");
    std::vector<std::uint8_t> bytes = handler.CreateSignature();
    // Turns the written length back into bytes: 2130 / 2 - 1 is 1064.
    const std::size_t room = static_cast<std::size_t>(signature.contents.length) / 2 - 1;
    FLX_CHECK(!bytes.empty(), "The signature handler made no signature for " + FindFieldName(*dict));
    FLX_CHECK(bytes.size() <= room, "The signature is too long for " + FindFieldName(*dict));
    // Zeros fill the rest of the room, and overwrite nothing beyond it.
    bytes.resize(room);
    // One further on, past the opening angle bracket.
    writer.Seek(static_cast<std::int64_t>(signature.contents.offset) + 1, Filters::Filter::e_begin);
    writer.WriteHex(bytes);
    writer.Flush();
    signature.bytes = std::move(bytes);
  }
}

void SignatureRegistry::CommitSave() {
  for (auto& [dict, signature] : m_signatures) {
    // Only signatures that WriteSignatures has finished have bytes here; the others keep their
    // state.
    if (signature.bytes.empty()) continue;
    Indirect& owner = *dict->GetOwner();
    owner.PutString(e_Contents, signature.bytes);
    Obj* const ranges = owner.PutArray(e_ByteRange);
    for (const ByteRange& range : m_byte_ranges) {
      ranges->PushBackNumber(static_cast<double>(range.offset));
      ranges->PushBackNumber(static_cast<double>(range.length));
    }
    // This comes after the changes above, as a modified dictionary would be signed again by the
    // next incremental save.
    owner.SetModified(false);
    signature.is_signed = true;
    signature.bytes.clear();
  }
  m_byte_ranges.clear();
}

}  // namespace flx::SDF
