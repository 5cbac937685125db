#pragma once

// Runs what the command line selects, and prints a line for each measurement: our time, that of the peer, their ratio
// and the goal. Goals that were missed are also added to the file named by BENCH_MISSED.
void BenchRun(int argc, char** argv);
