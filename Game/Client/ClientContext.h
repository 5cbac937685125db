#pragma once
#include "Base/Platform/Prop.h"

// The record that a client keeps in its slot of the current event context: made when it is first asked for, and gone
// with the context.
template <typename T, PropSlot slot>
class ClientContext {
public:
    static T& Get() {
        auto* context = static_cast<T*>(PropGet(slot));
        if (!context && s_isRegistered)
            PropSet(slot, context = new T);
        return *context;
    }

private:
    static inline const bool s_isRegistered = [] {
        PropRegisterDestroyer(slot, [](void* context) { delete static_cast<T*>(context); });
        return true;
    }();
};
