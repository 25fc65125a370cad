#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "SDF/SDFDoc.h"

namespace flx::Filters {
class FilterReader;
class FilterWriter;
}  // namespace flx::Filters

namespace flx::SDF {
class Indirect;
class Name;
class Obj;

// The signature handlers of a document, and the signature dictionaries that they sign at the next save.
//
// A save calls BeginSave, hands every pending dictionary to WriteSignatureDict, and calls WriteByteRanges and
// WriteSignatures when the rest of the file is complete. None of them changes the document: CommitSave does,
// after SaveRecord::Apply. A save that fails just stops.
class SignatureRegistry {
public:
  struct ByteRange {
    std::uint64_t offset;
    std::uint64_t length;
  };

  SignatureRegistry();
  ~SignatureRegistry();

  SignatureHandlerId AddSignatureHandler(std::unique_ptr<SignatureHandler> handler);
  // Null for an unknown id.
  SignatureHandler* GetSignatureHandler(SignatureHandlerId id) const;
  // Its signatures won't be made anymore. An unknown id does nothing.
  void RemoveSignatureHandler(SignatureHandlerId id);
  // The dictionary must be an indirect object. It is signed by the next save.
  void AssignHandler(Obj* signature_dict, SignatureHandlerId id);
  void RemoveSignatureDict(const Obj* signature_dict);

  // Forgets what an earlier save left behind.
  void BeginSave(bool incremental);
  // Whether this save signs the object. It must then be written even when nothing changed in it, and never
  // into an object stream. An incremental save leaves finished signatures alone unless they were changed.
  bool IsPending(const Indirect& obj) const;
  bool HasPending() const;
  // Writes the whole indirect object with room for the signature, and adds it to the document's SaveRecord.
  // False, with nothing written, unless the object is pending.
  bool WriteSignatureDict(Filters::FilterWriter& writer, Indirect& obj);
  // Both do nothing unless dictionaries were written since BeginSave. The writer must be able to go back and
  // overwrite, so no file opened for appending will do.
  void WriteByteRanges(Filters::FilterWriter& writer);
  void WriteSignatures(Filters::FilterReader& reader, Filters::FilterWriter& writer);
  // Puts the new signatures into the loaded dictionaries, which stay unmodified.
  void CommitSave();

  // Returns the number of bytes handed to the handler: fewer than asked for when the data end early.
  static std::uint64_t DigestByteRanges(Filters::FilterReader& reader, const std::vector<ByteRange>& ranges,
                                        SignatureHandler& handler);

private:
  // Where a value lies in the file.
  using Place = ByteRange;
  struct Signature {
    SignatureHandlerId handler_id = 0;
    bool is_signed = false;
    // Of the save under way. The lengths are 0 while the dictionary isn't written, and the room is found
    // once, since signatures vary in length.
    std::size_t room = 0;
    Place contents{};
    Place byte_range{};
    std::vector<std::uint8_t> bytes;
  };

  bool IsPending(const Indirect& obj, const Signature& signature) const;
  void WriteEntry(Filters::FilterWriter& writer, const Name& key, const Obj* value, Signature& signature);

  // By the direct object, since documents renumber theirs.
  std::map<const Obj*, Signature> m_signatures;
  std::map<SignatureHandlerId, std::unique_ptr<SignatureHandler>> m_handlers;
  bool m_incremental = false;
  // What all signatures of the save under way cover.
  std::vector<ByteRange> m_byte_ranges;
};

}  // namespace flx::SDF
