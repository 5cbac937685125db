#include "Game/Client/ChCliContext.h"

#include "Base/Platform/Prop.h"
#include "Game/Client/ChCliObserver.h"

static const bool s_isRegistered = [] {
    PropRegisterDestroyer(PropCharacterClient, [](void* context) { delete static_cast<CharCliContext*>(context); });
    return true;
}();

CharCliContext::CharCliContext() : observer(std::make_unique<ChCliObserver>()) {}

CharCliContext::~CharCliContext() {
    for (HSound sound : sounds)
        HandleCloseSafe(sound);
    objects.DeleteAll();
}

CharCliContext& CharCliContext::Get() {
    auto* context = static_cast<CharCliContext*>(PropGet(PropCharacterClient));
    if (!context) {
        context = new CharCliContext;
        PropSet(PropCharacterClient, context);
    }
    return *context;
}

void CharCliReset() {
    constexpr u32 fadeMs = 500;
    CharCliContext& context = CharCliContext::Get();
    static_cast<CharCliMapState&>(context) = {};
    context.observer->Reset();
    for (HSound sound : std::exchange(context.sounds, {})) {
        SndStop(sound, fadeMs);
        HandleCloseSafe(sound);
    }
}
