#pragma once

namespace flx::PDF {

// For a view's own threads. Nobody above them could be told, and a failed step, be it the app's callback or a
// damaged page, must not cost the next its turn.
template <class Step>
void IgnoringFailure(Step step) {
  try {
    step();
  } catch (...) {
  }
}

}  // namespace flx::PDF
