#pragma once

// Returns when all other threads of the process are asleep and no data is in transit between its sockets. By then, the
// client and the practice servers have handled all requests, or are waiting for a clock.
void WaitForThreads();
