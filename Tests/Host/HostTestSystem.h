#pragma once
#include "Host/HostProcess.h"

// Test hooks for processes, the network and information about the machine. Only linked into tests.

// Sets the result of a look-up. While there are such entries, look-ups of all other names fail immediately. Null
// removes the entries.
void HostTestHost(const char* name, u32 ip);
void HostTestTools(const char* folderOrNull);         // the folder with the console programs of the network diagnostics
void HostTestTasks(const HostTask* tasks);            // additional isolated tasks; ends with an empty entry
void HostTestMachineHive(const char* pathOrNull);     // the machine's settings file
