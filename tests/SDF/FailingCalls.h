#pragma once

namespace flx::SDF {

// Makes one system call on files fail: the N-th of them that this thread makes while the object lives. Reads
// and writes, syncs, renames and openings count.
class FailingCall {
public:
  explicit FailingCall(int number);
  FailingCall(const FailingCall&) = delete;
  FailingCall& operator=(const FailingCall&) = delete;
  ~FailingCall();

  // Whether there were so many calls.
  bool HasFailed() const;
};

}  // namespace flx::SDF
