#pragma once
#include "Host/HostProcess.h"

// Host/ is all that the client knows of its machine, each header for one kind of thing: threads, files, windows, sound.
// Paths are written with backslashes, texts are UTF-16, times are milliseconds unless a name says otherwise; errors are
// the numbers of HostError.h.
//
// The process entry lies in HostMain.cpp; what it runs is defined by the program (or by the tests).

int HostProgramMain();
extern const HostTask HostProgramTasks[];      // the program's isolated tasks, ended by an empty entry

// Runs the isolated task that this process was started for, if it was; the first thing main() does.
void HostMainRunTask(int argc, char** argv);
