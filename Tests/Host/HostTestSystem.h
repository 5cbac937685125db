#pragma once
#include "Host/HostProcess.h"

// Test hooks of processes, the network and what the machine reports. Linked into tests only.

// Answers a look-up without the resolver; any other name fails at once while such entries exist. Null removes them.
void HostTestHost(const char* name, u32 ip);
void HostTestTools(const char* folderOrNull);         // where the network diagnostic's console programs are looked for
void HostTestTasks(const HostTask* tasks);            // the tests' own isolated tasks, ended by an empty entry
void HostTestMachineHive(const char* pathOrNull);     // the machine's settings file
