#pragma once
#include "Base/Platform/Prop.h"

#include <map>

// The state of one client module, such as the guild client. Each event context (see Evt.h) has its own state for each
// module, which is created when first used, and destroyed with the context.
template <typename T, PropSlot slot>
class ClientContext {
public:
    static T& Get() {
        auto* state = static_cast<T*>(PropGet(slot));
        if (!state && s_isRegistered)
            PropSet(slot, state = new T);
        return *state;
    }

private:
    static inline const bool s_isRegistered = [] {
        PropRegisterDestroyer(slot, [](void* state) { delete static_cast<T*>(state); });
        return true;
    }();
};

// Returns null if there is no record with this key.
template <typename Table>
auto* ClientFind(Table& table, const typename Table::key_type& key) {
    const auto found = table.find(key);
    return found == table.end() ? nullptr : &found->second;
}
// Returns the first record whose key is at least `cursor`, and moves `cursor` past it. Begin with 0. Returns null after
// the last record.
template <typename T>
T* ClientNext(std::map<u32, T>& table, u32& cursor) {
    const auto found = table.lower_bound(cursor);
    if (found == table.end())
        return nullptr;
    cursor = found->first + 1;
    return &found->second;
}
