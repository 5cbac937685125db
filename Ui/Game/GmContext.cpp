#include "Ui/Game/GmContext.h"

GmContext& GmContextGet() {
    static GmContext context;
    return context;
}

void GmContextReset() {
    GmContextGet() = {};
}
