#pragma once

// Returns once all other threads of the process sleep, and nothing is on its way between its sockets: whatever the
// client and the practice servers have been asked is then done, or waits for a clock.
void WaitForThreads();
