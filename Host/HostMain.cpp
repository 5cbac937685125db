#include "Host/HostMain.h"

int main(int argc, char** argv) {
    return HostProgramMain();
}
