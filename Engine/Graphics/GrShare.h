#pragma once
#include "Engine/Graphics/GrRef.h"

#include <unordered_map>

// Objects that are the same are kept once. Such an object derives from this and gives HashOf() and Equals(other);
// both may use only what never changes after it was shared.
template <typename T>
class GrShared {
public:
    // The object that equals the new one, if there is any; the new one is then dropped.
    static GrRef<T> Share(GrRef<T> fresh) {
        size_t hash = fresh->HashOf();
        auto [first, last] = Table().equal_range(hash);
        for (auto at = first; at != last; ++at) {
            if (at->second->Equals(*fresh))
                return at->second;
        }
        fresh->m_hash = hash;
        fresh->m_isShared = true;
        Table().emplace(hash, fresh.Get());
        return fresh;
    }

protected:
    ~GrShared() {
        if (!m_isShared)
            return;
        auto [first, last] = Table().equal_range(m_hash);
        for (auto at = first; at != last; ++at) {
            if (at->second == static_cast<T*>(this)) {
                Table().erase(at);
                return;
            }
        }
    }

private:
    // Outlives every static handle.
    static std::unordered_multimap<size_t, T*>& Table() {
        static auto* table = new std::unordered_multimap<size_t, T*>;
        return *table;
    }

    size_t m_hash = 0;
    bool   m_isShared = false;
};

inline size_t GrHashBytes(const void* data, size_t size, size_t seed = 0xCBF29CE484222325) {
    const u8* at = static_cast<const u8*>(data);
    for (const u8* end = at + size; at != end; ++at)
        seed = (seed ^ *at) * 0x100000001B3;
    return seed;
}
template <typename Array>
size_t GrHashArray(const Array& array, size_t seed) {
    return GrHashBytes(array.data(), array.size() * sizeof(array[0]), seed + array.size());
}
