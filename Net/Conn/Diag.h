#pragma once
#include "Host/HostThread.h"

#include <functional>
#include <string>
#include <vector>

// The network diagnostic: collects in one text file what support needs to judge a player's connection.

const char16_t* DiagGetLogName();
void DiagRunDialog(const char16_t* logPath);        // returns when it is closed

// Whom the tests try to reach. A name may end in a colon and a port.
struct DiagTargets {
    std::u16string addressService;                  // a web page whose body is the address that it sees
    std::vector<std::u16string> servers;
    std::vector<u16> serverPorts;
    std::u16string traced;
};
DiagTargets DiagGetTargets();                       // of the deployment

constexpr u32 DIAG_TESTS = 6;
// Runs all tests and returns the report. Each tells when it begins and when it is done. Setting `cancel`, a
// manual-reset event, ends every wait.
std::string DiagRunTests(const DiagTargets& targets, HostWaitable* cancel,
                         const std::function<void(u32 test, bool isDone)>& progress);

// Appends what a console program prints.
void DiagExecRun(const std::string& commandLine, std::string& out, HostWaitable* cancel);
