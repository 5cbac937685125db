#pragma once

// Runs the benchmarks that the command line selects. Prints a line for each: the client's time, the time of the
// alternative that it is compared with (the peer), their ratio and the goals. Missed goals are also added to the file
// named by BENCH_MISSED.
void BenchRun(int argc, char** argv);
