#pragma once
#include "Engine/Graphics/GrRef.h"

#include <unordered_map>

// Base class of objects that are shared if they are equal. A derived class needs HashOf() and Equals(other). Neither
// may depend on anything that changes after Share().
template <typename T>
class GrShared {
public:
    // Returns an existing object that equals the new one, or the new one if there is none.
    static GrRef<T> Share(GrRef<T> newObject) {
        size_t hash = newObject->HashOf();
        auto [first, last] = Table().equal_range(hash);
        for (auto entry = first; entry != last; ++entry) {
            if (entry->second->Equals(*newObject))
                return entry->second;
        }
        newObject->m_hash = hash;
        newObject->m_isShared = true;
        Table().emplace(hash, newObject.Get());
        return newObject;
    }

protected:
    ~GrShared() {
        if (!m_isShared)
            return;
        auto [first, last] = Table().equal_range(m_hash);
        for (auto entry = first; entry != last; ++entry) {
            if (entry->second == static_cast<T*>(this)) {
                Table().erase(entry);
                return;
            }
        }
    }

private:
    // Never destroyed, because static handles may release objects when the program ends.
    static std::unordered_multimap<size_t, T*>& Table() {
        static auto* table = new std::unordered_multimap<size_t, T*>;
        return *table;
    }

    size_t m_hash = 0;
    bool   m_isShared = false;
};

inline size_t GrHashBytes(const void* data, size_t size, size_t seed = 0xCBF29CE484222325) {
    const u8* entry = static_cast<const u8*>(data);
    for (const u8* end = entry + size; entry != end; ++entry)
        seed = (seed ^ *entry) * 0x100000001B3;
    return seed;
}
template <typename Array>
size_t GrHashArray(const Array& array, size_t seed) {
    return GrHashBytes(array.data(), array.size() * sizeof(array[0]), seed + array.size());
}
