#pragma once
#include <cstddef>
#include <memory>
#include <vector>

#include "PDF/Content/State/GStateImpl.h"

namespace flx::PDF {

// The states that "q" saved, with the current one on top. States keep their addresses, and are used again
// after "Q", so that only a new greatest depth takes memory.
class GStateStack {
public:
  // The stack must not be empty.
  GStateImpl& Current() const { return *mp_current; }
  std::size_t Size() const { return m_size; }

  // A copy becomes current; the state may be the current one. Its transform moves up with it: the state below
  // doesn't report it again.
  void Push(const GStateImpl& state);
  // There must be a state below.
  void Pop();
  // Leaves no state, and nothing of any document.
  void Clear();

private:
  // Those from m_size on are spare.
  std::vector<std::unique_ptr<GStateImpl>> m_states;
  std::size_t m_size = 0;
  GStateImpl* mp_current = nullptr;
};

}  // namespace flx::PDF
