#pragma once
#include <cstdint>
#include <memory>

namespace flx {
class UString;
}

namespace flx::Filters {

// A buffered byte stream in one direction. An input filter offers bytes in its window (Begin, Size) and its
// user consumes them; an output filter offers room there. Most code goes through a FilterReader or a
// FilterWriter.
//
// A filter owns the one attached to it: the source that an input filter reads from, the sink that an output
// filter writes to. A chain is taken apart before its filters are destroyed, so that a long one can't exhaust
// the stack: a destructor must not use the attached filter.
class Filter {
public:
  enum SeekOrigin : int { e_begin = 0, e_cur = 1, e_end = 2 };

  explicit Filter(std::unique_ptr<Filter> attached = nullptr);
  Filter(const Filter&) = delete;
  Filter& operator=(const Filter&) = delete;
  virtual ~Filter();

  virtual void AttachFilter(std::unique_ptr<Filter> attached);
  virtual std::unique_ptr<Filter> ReleaseAttachedFilter();
  virtual Filter* GetAttachedFilter() const;
  // The last filter of the chain; the filter itself when nothing is attached.
  virtual Filter* GetSourceFilter();
  virtual const char* GetName() const = 0;
  // The name of the filter that undoes this one's work.
  virtual const char* GetDecodeName() const;

  // The window. Both fetch the next one when the last is used up; a size of 0 is the end of the data, or of
  // the room for them.
  virtual std::uint8_t* Begin() = 0;
  virtual std::uint64_t Size() = 0;
  virtual void Consume(std::uint64_t size) = 0;

  // The bytes consumed since construction or the last Seek.
  virtual std::uint64_t Count() const = 0;
  // Returns the previous count.
  virtual std::uint64_t SetCount(std::uint64_t count) = 0;
  // Limits a seekable source to this many more bytes. Returns how many of them are in its window.
  virtual std::uint64_t SetStreamLength(std::uint64_t length);
  // Passes buffered bytes on. This ends the data of an encoder: it accepts no more.
  virtual void Flush() = 0;
  virtual bool IsInputFilter() const = 0;

  virtual bool CanSeek() const;
  virtual void Seek(std::int64_t offset, SeekOrigin origin);
  virtual std::uint64_t Tell() const;
  // Another reader of the same data, with a position of its own. It must not outlive this filter.
  virtual std::unique_ptr<Filter> CreateInputIterator();
  // Empty unless the filter reads or writes a file.
  virtual const UString& GetFilePath() const;

  // Fills an empty input buffer or drains a full output buffer. Returns the size of the new window.
  virtual std::uint64_t Process() = 0;

  // Copies everything that this input filter still delivers into a file.
  void WriteToFile(const UString& path, bool append);

private:
  std::unique_ptr<Filter> m_attached;
};

// Flushes the filter, then each one down its chain.
void FlushFilterChain(Filter& filter);

// The base of nearly all filters: a buffer, and a position in it.
class BufFilter : public Filter {
public:
  // Allocates the buffer unless one is given, which must outlive the filter.
  BufFilter(std::unique_ptr<Filter> attached, std::uint64_t buf_size, bool is_input,
            std::uint8_t* external_buffer = nullptr);
  // Takes over the other's attached filter and direction, and uses its buffer or a new one of that size.
  BufFilter(BufFilter& other, bool new_buffer);
  ~BufFilter() override;

  std::uint8_t* Begin() override;
  std::uint64_t Size() override;
  void Consume(std::uint64_t size) override;
  std::uint64_t Count() const override { return m_count; }
  std::uint64_t SetCount(std::uint64_t count) override;
  bool IsInputFilter() const override { return m_is_input; }
  // Forgets the buffered bytes.
  virtual void ResetBuffer();

protected:
  std::uint64_t BufSize() const { return static_cast<std::uint64_t>(mp_buf_end - mp_buf_begin); }
  // Change the buffer. Process may do so before it fills it; the position and what is available stay as they
  // are, for the caller to set.
  void AllocateBuffer(std::uint64_t size);
  void UseBuffer(std::uint8_t* begin, std::uint64_t size);

  bool m_is_input;
  std::unique_ptr<std::uint8_t[]> m_own_buffer;  // Null when the memory belongs to somebody else.
  std::uint8_t* mp_buf_begin = nullptr;
  std::uint8_t* mp_buf_end = nullptr;
  std::uint8_t* mp_position = nullptr;
  std::uint64_t m_available = 0;  // Unread bytes of an input filter, free ones of an output filter.
  std::uint64_t m_count = 0;
};

}  // namespace flx::Filters
