#pragma once
#include <functional>

#include <folivex/Runtime/Object.h>

namespace flx::PDF::OCG {
class Context;
}
namespace folivex::PDF::OCG {
class Context;
}

namespace folivex::Internal {

// For an app, the context that a viewer draws with. The viewer may get another one at any time, so each call
// asks for it; null means that there is none any more. Belongs to what the current call is about.
Ref<PDF::OCG::Context> MakeViewContext(std::function<flx::PDF::OCG::Context*()> find_context);

}  // namespace folivex::Internal
