/*
 * Passes the command line to BenchRun and returns 0 afterwards.
 */
#include "Bench/Report.h"

int main(int argc, char** argv) { BenchRun(argc, argv); }
