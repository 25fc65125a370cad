#include <tiffio.h>

// LibTIFF's JBIG codec calls JBIG-KIT, which is under the GPL. With its one entry point defined here, the
// linker takes neither from a static LibTIFF, and such data fail as those of any unknown compression do. A
// shared LibTIFF keeps its own.
extern "C" int TIFFInitJBIG(TIFF*, int) { return 1; }
