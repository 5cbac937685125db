#pragma once
#include "Base/rtl/Array.h"

// Assigns small numbers to objects, which it doesn't own. The number freed last is reused first.
template <typename T>
class TIdMgr {
public:
    // Numbers below `firstId` are not used. With 1, the usual value, 0 can mean that there is no object.
    constexpr TIdMgr() = default;
    constexpr explicit TIdMgr(u32 firstId) : m_firstId(firstId) {}

    u32 Add(T* object) {
        ASSERT(object != nullptr);
        if (!m_freeIds.IsEmpty()) {
            u32 id = m_freeIds.Last();
            m_freeIds.Truncate(m_freeIds.Count() - 1);
            m_objects[id] = object;
            return id;
        }
        if (m_objects.IsEmpty())
            m_objects.SetCountZeroed(m_firstId);           // leaves out the numbers below the first id
        return m_objects.Add(object) - 1;
    }

    void Remove(u32 id) {
        ASSERT(m_objects[id] != nullptr);
        m_objects[id] = nullptr;
        m_freeIds.Add(id);
    }

    // Returns null for 0. Any other number must be in use.
    T* Get(u32 id) const {
        T* object = Find(id);
        ASSERT(object != nullptr || id == 0);
        return object;
    }

    // Returns null for a number that isn't in use, so it is safe for untrusted input.
    T* Find(u32 id) const { return id < m_objects.Count() ? m_objects[id] : nullptr; }

    u32 Count() const { return m_objects.Count(); }    // the highest number ever in use, plus 1

private:
    TArray<T*>  m_objects;
    TArray<u32> m_freeIds;
    u32         m_firstId = 1;
};
