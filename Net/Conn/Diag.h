#pragma once
#include "Host/HostThread.h"

#include <functional>
#include <string>
#include <vector>

// The network diagnostic: writes a text file with everything that support needs to judge a player's connection.

const char16_t* DiagGetLogName();
void DiagRunDialog(const char16_t* logPath);        // returns when the player has closed it

// The addresses that the tests try to reach. A name can end with a colon and a port.
struct DiagTargets {
    std::u16string addressService;                  // a web page whose body is the client's public address
    std::vector<std::u16string> servers;
    std::vector<u16> serverPorts;
    std::u16string traced;                          // the host to which the route is traced
};
DiagTargets DiagGetTargets();                       // the deployment's servers

constexpr u32 DIAG_TEST_COUNT = 6;
// Runs all tests and returns the report. `progress` is called when a test begins and when it is done. To cancel the
// tests, set `cancel`, a manual-reset event.
std::string DiagRunTests(const DiagTargets& targets, HostWaitable* cancel,
                         const std::function<void(u32 test, bool isDone)>& progress);

// Runs a console program and appends its output to the report.
void DiagExecRun(const std::string& commandLine, std::string& report, HostWaitable* cancel);
