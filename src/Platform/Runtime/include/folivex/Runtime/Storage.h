#pragma once
#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex {
class IRandomAccessStream;

enum class FileAccessMode { e_read, e_read_write };

// A file by its absolute path. It needn't exist yet.
class StorageFile : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.StorageFile";
    virtual Ref<StorageFile> New(const String& path) = 0;
  };
  // A relative path starts at the current folder.
  static Ref<StorageFile> New(const String& path) { return Factory<Statics>().New(path); }

  virtual String GetPath() = 0;
  // The last part of the path.
  virtual String GetName() = 0;
  // For writing, a missing file is made. The stream starts at the beginning and keeps what is there.
  virtual Ref<IRandomAccessStream> Open(FileAccessMode mode) = 0;
};

// A folder by its absolute path.
class StorageFolder : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.StorageFolder";
    virtual Ref<StorageFolder> New(const String& path) = 0;
    virtual Ref<StorageFolder> GetTemporary() = 0;
  };
  static Ref<StorageFolder> New(const String& path) { return Factory<Statics>().New(path); }
  // The one of TMPDIR, else /tmp. Other users may share it.
  static Ref<StorageFolder> GetTemporary() { return Factory<Statics>().GetTemporary(); }

  virtual String GetPath() = 0;
  virtual Ref<StorageFile> GetFile(const String& name) = 0;
};

}  // namespace folivex
