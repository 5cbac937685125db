#pragma once
#include "Host/HostProcess.h"

// Host/ contains everything that depends on the operating system, with a header for each topic: threads, files,
// windows, sound and so on. Paths have backslashes, strings are UTF-16, and times are in milliseconds unless a name
// says otherwise. Errors are the numbers in HostError.h.
//
// The process starts in HostMain.cpp. The program or the tests define the functions that it calls.

int HostProgramMain();
extern const HostTask HostProgramTasks[];      // the program's isolated tasks; ends with an empty entry

// If this process was started for an isolated task, runs it. main() must call this first.
void HostMainRunTask(int argc, char** argv);
