// The kit's program: `lumora COMMAND …`. Start here, then follow a command into its file.
#include <malloc.h>
#include <unistd.h>

#include <filesystem>
#include <stdexcept>

#include "Commands.h"
#include "SDF/DocImpl.h"
#include "app/Commands.h"

namespace {

char** all_arguments = nullptr;

// From the folder of this program, with the same arguments. Returns only by throwing.
void StartApp(const Arguments& /*checked*/) {
  const std::string app = std::filesystem::read_symlink("/proc/self/exe").replace_filename("lumora-app");
  execv(app.c_str(), all_arguments);
  throw std::runtime_error("This command needs " + app + ", which can't be started");
}

const std::vector<Command> s_commands = {
    {"info", "[FILE]", {}, ShowInfo},
    {"render",
     "IN OUT",
     {"--pages 3,1,5-7", "--dpi N", "--format png|png8|jpeg|tiff|tiff8|bmp|raw", "--threads N"},
     Render},
    {"view",
     "FILE|URL OUT.png",
     {"--page N", "--size 800x1000", "--zoom Z", "--facing", "--find TEXT"},
     View},
    {"text", "FILE", {"--pages 3,1,5-7", "--xml"}, ShowText},
    {"search", "FILE TEXT", {"--regex", "--ignore-case", "--highlight OUT"}, Search},
    {"object", "FILE N|trailer", {}, ShowObject},
    {"stream", "FILE N", {"--raw"}, ShowStream},
    {"save",
     "IN OUT",
     {"--incremental", "--linearize", "--object-streams", "--remove-unused",
      "--encrypt USER OWNER rc4-128|aes-128|aes-256", "--decrypt"},
     Save},
    {"pages", "IN OUT 3,1,5-7", {}, CopyPages},
    {"rewrite", "IN OUT", {}, Rewrite},
    {"optimize", "IN OUT", {}, Optimize},
    {"stamp", "IN OUT TEXT", {"--pages 3,1,5-7"}, Stamp},
    {"redact", "IN OUT TEXT", {"--regex"}, Redact},
    {"replace", "IN OUT KEY TEXT", {}, Replace},
    {"outline", "FILE", {}, ShowOutline},
    {"annotations", "FILE", {}, ShowAnnotations},
    {"fields", "FILE", {}, ShowFields},
    {"fill", "IN OUT DATA", {}, FillForm},
    {"export", "IN OUT.fdf|OUT.xfdf", {}, ExportFormData},
    {"flatten", "IN OUT", {"--fields-only"}, Flatten},
    {"attach", "IN OUT FILE...", {}, Attach},
    {"extract", "IN FOLDER", {}, Extract},
    {"convert", "FILE... OUT", {}, Convert},
    {"images", "IN FOLDER", {}, ExportImages},
    {"pdfa", "FILE 1a|1b|2a|2b|2u|3a|3b|3u", {"--convert OUT"}, CheckPDFA},
    {"print", "FILE", s_print_options, StartApp},
    {"show", "FILE|URL", s_show_options, StartApp},
    {"sign", "IN OUT KEY.p12", {"--key-password-file FILE"}, Sign},
};

}  // namespace

int main(int argc, char** argv) {
  // Each page takes and frees buffers of megabytes. Memory that the system hands out anew is slow, so keep
  // it.
  mallopt(M_MMAP_THRESHOLD, 64 << 20);
  mallopt(M_TRIM_THRESHOLD, 256 << 20);
  // Commands are short-lived, so new streams can wait in memory.
  flx::SDF::DocImpl::SetDiskCachingEnabledByDefault(false);
  all_arguments = argv;
  return RunProgram(argc, argv, s_commands);
}
