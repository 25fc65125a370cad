#pragma once
#include "../CommandLine.h"

// The commands of lumora-app. `lumora` lists them with its own, and starts lumora-app for them, so that no
// other command has to load the shared library.

inline const std::vector<const char*> s_print_options = {"--printer NAME|URI",
                                                         "--to OUT.pdf|xps",
                                                         "--preview OUT%d.png",
                                                         "--pages 1-3,7",
                                                         "--per-sheet 1|2|4|8|16",
                                                         "--scale actual|fit|shrink",
                                                         "--no-rotate",
                                                         "--border",
                                                         "--annotations none|shown|summary",
                                                         "--paper a4|612x792",
                                                         "--landscape",
                                                         "--gray",
                                                         "--duplex long|short",
                                                         "--copies N"};
void Print(const Arguments& arguments);

inline const std::vector<const char*> s_show_options = {"--scale N"};
void Show(const Arguments& arguments);
