#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::SDF {
class Obj;
class SDFDoc;

enum class Permission {
  // The owner password was given.
  e_owner_access = 1,
  e_doc_open,
  e_modify_contents,
  e_print,
  // In full quality.
  e_print_faithful,
  e_copy_content,
  e_annotate,
  e_fill_forms,
  e_extract_accessibility,
  // Insert, delete and rotate pages.
  e_assemble
};

// How a document is encrypted: its passwords, and what may be done with it. The kit reports these permissions
// and leaves it to the app to respect them.
//
//   auto handler = SecurityHandler::New(256, 5);  // AES with 256 bits
//   handler->SetUserPassword("to open");
//   handler->SetOwnerPassword("to change all this");
//   handler->SetPermission(Permission::e_print, false);
//   doc->SetSecurityHandler(handler);
//
// PDFDoc::GetSecurityHandler gives that of a document. It fails with RO_E_CLOSED once the document has
// another.
class SecurityHandler : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.SDF.SecurityHandler";
    virtual Ref<SecurityHandler> New() = 0;
    virtual Ref<SecurityHandler> New(std::int32_t key_length, std::int32_t algorithm) = 0;
    virtual Ref<SecurityHandler> New(const Ref<SecurityHandler>& other) = 0;
  };
  // The length of the key is in bits: 40 for algorithm 1 and 40 to 128 for 2, which are RC4 and only for old
  // readers, 128 for 4 and 256 for 5, which are AES. Without arguments it is RC4 with 128 bits. A copy
  // encrypts the metadata, whatever the other does.
  static Ref<SecurityHandler> New(const auto&... args) { return Factory<Statics>().New(args...); }

  // Reads the Encrypt dictionary of a document. Not for the handler of a document.
  virtual void Initialize(const Ref<SDFDoc>& doc, const Ref<Obj>& encrypt_dict, std::int32_t custom_data) = 0;
  // Whether something is allowed. e_doc_open tries the passwords.
  virtual bool Authorize(Permission permission) = 0;
  virtual bool GetPermission(Permission permission) = 0;
  // These ask nobody, and answer false.
  virtual bool RequestAuthorization(Permission permission) = 0;
  virtual bool RequestSecurityEdit(const Ref<SDFDoc>& doc) = 0;
  virtual void OnAuthorizeFailure() = 0;
  // Makes the Encrypt dictionary of the document that has this handler, as a save does. Null for a new
  // handler.
  virtual Ref<Obj> FillEncryptDict(const Ref<SDFDoc>& doc) = 0;

  // One that may be either, to open a document with.
  virtual void InitPassword(const String& password) = 0;
  // For the next save. That fails when a document is opened with one password and the other, which it also
  // has, isn't set.
  virtual void SetUserPassword(const String& password) = 0;
  virtual String GetUserPassword() = 0;
  virtual void SetOwnerPassword(const String& password) = 0;
  virtual String GetOwnerPassword() = 0;
  virtual bool IsUserPasswordRequired() = 0;
  // Whether the document has an owner password that isn't the user password too. False for a new handler.
  virtual bool IsOwnerPasswordRequired() = 0;

  // Ignores e_owner_access and e_doc_open.
  virtual void SetPermission(Permission permission, bool value) = 0;
  // 3 for RC4, 4 and 6 for AES with 128 and 256 bits. Sets the algorithm and the length of the key too.
  virtual void SetRevisionNumber(std::int32_t revision) = 0;
  virtual std::int32_t GetRevisionNumber() = 0;
  // Whether the metadata are encrypted like all else. They are unless told otherwise.
  virtual void SetEncryptMetadata(bool encrypt) = 0;

  // In bytes.
  virtual std::int32_t GetKeyLength() = 0;
  virtual std::int32_t GetEncryptionAlgorithm() = 0;
  virtual String GetHandlerName() = 0;
  // Whether the next save encrypts anew.
  virtual bool IsChanged() = 0;
  // The handler of a document can't go back to unchanged.
  virtual void SetChanged(bool changed = true) = 0;

  // These tell how the file is encrypted, and are false for AES until the first save.
  virtual bool IsAES() = 0;
  // Of streams. All have the same, so it doesn't matter which this is.
  virtual bool IsAES(const Ref<Obj>& stream) = 0;
  virtual bool IsRC4() = 0;
};

}  // namespace folivex::SDF
