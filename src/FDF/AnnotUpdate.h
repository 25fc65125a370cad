#pragma once

namespace flx::SDF {
class Obj;
}

// An annotation that comes back in an FDF file, and the one that its document has. Links between annotations
// (/Popup, /Parent and /IRT) are left to the caller.
namespace flx::FDF {

// Some programs leave the date when they change a comment, and other copies of the document still have the
// old version. So each comment keeps the fingerprints of those that were replaced.
inline constexpr const char* s_replaced = "LumoraReplaced";
// The name of the comment that this one answers, until it comes with the copy of another reviewer.
inline constexpr const char* s_awaited = "LumoraAwaited";

// Which of the two is the newer version.
enum class Age { e_older, e_unknown, e_later };
// That of the new one.
Age CompareAge(SDF::Obj& annot, SDF::Obj& update);
// Whether the new one has anything that the old one lacks. They may belong to different documents.
bool HasNews(SDF::Obj& annot, SDF::Obj& update);
// Takes over what is new. The appearance stays while it fits; when it doesn't, and there is no new one, it is
// gone afterwards. With `is_later`, what the new one lacks was taken off on purpose. Returns whether it looks
// other than before.
bool UpdateAnnot(SDF::Obj& annot, SDF::Obj& update, bool is_later);

}  // namespace flx::FDF
