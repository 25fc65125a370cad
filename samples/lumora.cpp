// The kit's program: `lumora COMMAND …`. Start here, then follow a command into its file.
#include <malloc.h>
#include <unistd.h>

#include <filesystem>
#include <stdexcept>

#include "Commands.h"
#include "PDF/Lumora.h"
#include "Platform/TempFolder.h"
#include "SDF/DocImpl.h"
#include "app/Commands.h"

namespace {

// The arguments just as main got them, for StartApp: a command receives the parsed Arguments, but
// execv wants the original array with the null pointer at its end. Null until main sets it, which
// has to happen before a command runs.
char** all_arguments = nullptr;

// From the folder of this program, with the same arguments. Returns only by throwing.
void StartApp(const Arguments& /*checked*/) {
  // On Linux this link leads to the file of the running program, so the app is found from any
  // working directory, and also when the program was started through PATH or a symbolic link. Just
  // the last part of the path changes: /opt/kit/lumora becomes /opt/kit/lumora-app. If the link
  // can't be read, read_symlink throws, and the message below isn't reached.
  const std::string app = std::filesystem::read_symlink("/proc/self/exe").replace_filename("lumora-app");
  // On success the app takes the place of this program in the same process, and nothing after this
  // line runs. No destructors run either, and text still waiting in the buffer of stdout is lost,
  // so whatever must be cleaned up or printed has to be done before. The app gets the command's
  // name and options again and has to read them itself. The first argument also stays what the
  // user typed, not the path of the app.
  execv(app.c_str(), all_arguments);
  // Reached only if execv failed, for example because the app isn't in that folder or may not be
  // executed.
  throw std::runtime_error("This command needs " + app + ", which can't be started");
}

// The classes for apps have no word for what a damaged document lacks.
void StartPrint(const Arguments& arguments) {
  // Has to come first, as StartApp doesn't return. If this throws, the app isn't started.
  TellLosses(arguments);
  StartApp(arguments);
}

// In the order in which a newcomer meets them.
const std::vector<Command> s_commands = {
    {"info",
     "[FILE]",
     "Pages, version, encryption, title and so on. Without FILE, those of a page that is built in",
     {},
     ShowInfo},
    {"render",
     "IN OUT.png|jpg|tif|bmp|raw",
     "Pictures of the pages: %d in OUT stands for the page number, and - for OUT is standard output",
     {"--pages 3,1,5-7", "--dpi N", "--format png|png8|jpeg|tiff|tiff8|bmp|raw", "--threads N"},
     Render},
    {"show", "FILE|URL",
     "The document in a window. Keys 1 to 6 choose how the pages lie, r turns them, i inverts the colours, q "
     "closes; links can be clicked",
     s_show_options, StartApp},
    {"view",
     "FILE|URL OUT.png",
     "What such a window shows, as a picture",
     {"--page N", "--size 800x1000", "--zoom Z", "--facing", "--find TEXT"},
     View},
    {"text",
     "FILE",
     "The text. With --xml also the place and style of each word. Tables are read column by column. What "
     "fields and typed notes show isn't part of the text, but flatten makes it so",
     {"--pages 3,1,5-7", "--xml"},
     ShowText},
    {"search",
     "FILE TEXT",
     "Each hit with the words around it. --highlight writes a copy in which they are marked",
     {"--regex", "--ignore-case", "--highlight OUT"},
     Search},
    {"outline", "FILE", "The bookmarks, one on each line", {}, ShowOutline},
    {"annotations",
     "FILE",
     "The comments, links and form fields of the pages, one on each line",
     {},
     ShowAnnotations},
    {"fields", "FILE", "The form fields with their values, one on each line", {}, ShowFields},
    {"object",
     "FILE N|trailer",
     "An object in PDF syntax. The trailer is where every document starts",
     {},
     ShowObject},
    {"stream", "FILE N", "The data of a stream. With --raw as they are in the file", {"--raw"}, ShowStream},

    {"convert",
     "FILE... OUT.pdf|xps|oxps|qdx",
     "One document of all the files, which may be Word documents (.docx, .docm, .dotx, .dotm), XPS, "
     "OpenXPS and web packages, drawings (.emf, .wmf), pictures (JPEG, JPEG 2000, JPEG XR, PNG, GIF, "
     "BMP, TIFF), text and source code (.txt, .plaintext, .monotext, .xml, .cpp, .hpp) and PDF. It comes "
     "out as PDF, XPS, OpenXPS or a web package (.qdx). --output names it in place of the last operand, and "
     "replaces what is there",
     {"--output OUT.pdf|xps|oxps|qdx"},
     Convert},
    {"images", "IN FOLDER", "The images that the pages draw, each once and without loss", {}, ExportImages},
    {"pdfa",
     "FILE 1a|1b|2a|2b|2u|3a|3b|3u",
     "What violates that level of PDF/A, a line each. --convert repairs it, and writes OUT if nothing is "
     "left",
     {"--convert OUT"},
     CheckPDFA},

    {"pages", "IN OUT 3,1,5-7", "A document of these pages", {}, CopyPages},
    {"redact",
     "IN OUT TEXT...",
     "Removes every hit of the texts for good, also within words and with other capitals; --regex "
     "'\\bTom\\b' finds whole words. With status 0 they are in no page, comment or field any more. Give all "
     "in one run: beside the gap of one, another may not be found. What pictures show isn't searched. "
     "Metadata, bookmarks, attachments, scripts, page labels and the names of destinations, layers and "
     "articles stay, and a message says where a text still is. Embedded fonts keep the shapes of letters "
     "that the document no longer has",
     {"--regex"},
     Redact},
    {"replace",
     "IN OUT KEY TEXT",
     "Fills the marker [KEY] on all pages, and closes the line up",
     {},
     Replace},
    {"stamp", "IN OUT TEXT", "A translucent watermark", {"--pages 3,1,5-7"}, Stamp},
    {"fill", "IN OUT DATA", "Puts in the form values and comments of an FDF or XFDF file", {}, FillForm},
    {"export",
     "IN OUT.fdf|xfdf",
     "Form values and comments, or one of the two, in a file for fill",
     {"--comments", "--values"},
     ExportFormData},
    {"flatten",
     "IN OUT",
     "Makes fields and annotations part of the pages. Links and attached files stay",
     {"--fields-only"},
     Flatten},
    {"attach",
     "IN OUT FILE...",
     "Adds attachments. --output names OUT in place of the operand, and replaces what is there",
     {"--output OUT"},
     Attach},
    {"extract", "IN FOLDER", "Writes the attachments into the folder", {}, Extract},

    {"print", "FILE",
     "Prints on the default printer or on another. --to keeps the sheets as a file, --preview as pictures, "
     "with their number for %d. The paper is Letter unless --paper names another",
     s_print_options, StartPrint},
    {"sign",
     "IN OUT KEY.p12",
     "Signs it, in its empty signature field if it has just one",
     {"--key-password-file FILE"},
     Sign},
    {"save",
     "IN OUT",
     "A new file: linearized, encrypted, decrypted or compressed",
     {"--incremental", "--linearize", "--object-streams", "--remove-unused",
      "--encrypt USER OWNER rc4-128|aes-128|aes-256", "--encrypt-password-file FILE", "--decrypt"},
     Save},
    {"optimize",
     "IN OUT",
     "A smaller file: equal streams are merged, and fine images come down to 150 dpi. Scans in black and "
     "white lose nothing",
     {},
     Optimize},
    {"rewrite", "IN OUT", "Reads all pages element by element and writes them back", {}, Rewrite},
};

}  // namespace

// Prepares what holds for the whole process, then hands over to the chosen command. The settings
// for memory, caching and temporary files come before RunProgram, so that they are in force when a
// command opens its first document.
int main(int argc, char** argv) {
  // Each page takes and frees buffers of megabytes. Memory that the system hands out anew is slow, so keep
  // it.
  mallopt(M_MMAP_THRESHOLD, 64 << 20);
  // Free memory at the top of the heap goes back to the system only when it exceeds this: 256 <<
  // 20 is 268435456 bytes, or 256 MiB. Setting it also stops glibc from adjusting its thresholds
  // by itself while the program runs. The price is that the process can hold on to that much
  // unused memory until it ends.
  mallopt(M_TRIM_THRESHOLD, 256 << 20);
  // Commands are short-lived, so new streams can wait in memory.
  flx::SDF::DocImpl::SetDiskCachingEnabledByDefault(false);
  // A file in a read-only folder is first written there.
  flx::Lumora::SetTempPath(ToPath(flx::Platform::GetTempFolder()));
  // Keeps the pointer without a copy, which is enough because the array lasts as long as the
  // program. It must stand before the call below, within which StartApp reads it.
  all_arguments = argv;
  // What this returns is the exit status. When show or print starts the app, control doesn't come
  // back here, and the caller sees the status of the app instead.
  return RunProgram(argc, argv, s_commands);
}
