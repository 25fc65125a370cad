#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace flx::Filters {
class Filter;
}

namespace flx::SDF {
class Obj;
class SDFDoc;

// Opens, reads and writes an encrypted document. Subclasses know how passwords become keys and which ciphers
// apply; SecurityManager finds the one that a file names.
//
// A handler takes no lock: the lock of its document keeps its settings and its ciphers apart.
class SecurityHandler {
public:
  enum Permission {
    // The owner password was given.
    e_owner_access = 1,
    e_doc_open,
    e_modify_contents,
    e_print,
    // Print in full quality.
    e_print_faithful,
    e_copy_extract,
    e_annotate,
    e_fill_forms,
    e_extract_accessibility,
    // Insert, delete and rotate pages.
    e_assemble,
  };

  virtual ~SecurityHandler() = default;
  SecurityHandler& operator=(const SecurityHandler&) = delete;

  virtual void OnAuthorizeFailure() {}
  virtual bool Authorize(Permission permission) = 0;
  // Asks for a password or the like. True when there is something new to try.
  virtual bool RequestAuthorization(Permission permission) = 0;
  // Asks for new security settings of a document.
  virtual bool RequestSecurityEdit(SDFDoc& doc) = 0;
  // The Encrypt dictionary to write, owned by the document. A changed handler builds a new one and puts it,
  // and a new file identifier, into the trailer.
  virtual Obj* FillEncryptDict(SDFDoc& doc) = 0;
  // Reads the Encrypt dictionary of an opened file, which must outlive the handler. The custom data are
  // whatever the kind of handler agrees on with its callers; the standard one ignores them.
  virtual void Initialize(SDFDoc& doc, Obj* encrypt_dict, void* custom_data) = 0;
  // Authorizes, asking for a password up to three times where needed.
  virtual bool GetPermission(Permission permission);

  // An input filter over the given one, delivering its bytes enciphered or deciphered. The numbers are those
  // of the indirect object that holds the data.
  virtual std::unique_ptr<Filters::Filter> CreateEncryptFilter(std::unique_ptr<Filters::Filter> input,
                                                               std::uint32_t obj_num,
                                                               std::uint16_t gen_num) = 0;
  virtual std::unique_ptr<Filters::Filter> CreateDecryptFilter(std::unique_ptr<Filters::Filter> input,
                                                               std::uint32_t obj_num,
                                                               std::uint16_t gen_num) = 0;
  // In place; the length may change.
  virtual void EncryptString(std::vector<std::uint8_t>& bytes, std::uint32_t obj_num,
                             std::uint16_t gen_num) = 0;
  virtual void DecryptString(std::vector<std::uint8_t>& bytes, std::uint32_t obj_num,
                             std::uint16_t gen_num) = 0;

  virtual std::unique_ptr<SecurityHandler> Clone() const = 0;

  virtual int GetKeyByteLength() const { return m_key_len; }
  // /V of the Encrypt dictionary.
  virtual std::uint32_t GetAlgorithmVersion() const { return m_algorithm_version; }
  virtual const char* GetHandlerName() const { return m_name.c_str(); }
  // Whether the next save needs a new Encrypt dictionary.
  virtual bool IsChanged() const { return m_changed; }
  virtual void SetChanged(bool changed) { m_changed = changed; }

protected:
  SecurityHandler(std::string name, std::uint32_t algorithm_version, int key_len)
      : m_name(std::move(name)), m_algorithm_version(algorithm_version), m_key_len(key_len) {}
  SecurityHandler(const SecurityHandler&) = default;

  bool m_changed = false;
  std::string m_name;
  std::uint32_t m_algorithm_version;
  // In bytes.
  int m_key_len;
  bool m_is_owner = true;
};

}  // namespace flx::SDF
