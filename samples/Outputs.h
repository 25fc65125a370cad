#pragma once
#include "CommandLine.h"

// Throws when the command can't write what an output is named after, or would write over a file that can't be
// meant: one that it reads, unless that is a document which it changes, or one of another kind. So `attach
// report.pdf *.txt`, which names no output, costs no text. Returns whether one of them is standard output, as
// /dev/stdout is.
bool CheckOutputs(const Command& command, const Arguments& arguments);
