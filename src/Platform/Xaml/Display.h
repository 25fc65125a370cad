#pragma once
#include <folivex/Runtime/String.h>

// What the thread's newest root knows of its host. Without a root they do nothing.
namespace folivex::Xaml {

// DisplayInformation's ResolutionScale, a percentage. 100 without a root.
int GetResolutionScale();
void SetClipboardText(const String& text);
void Trace(const char* message);

}  // namespace folivex::Xaml
