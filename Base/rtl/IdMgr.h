#pragma once
#include "Base/rtl/Array.h"

// Gives objects small numbers. The number freed last is the first to be given out again. It does not own the
// objects.
template <typename T>
class TIdMgr {
public:
    // Numbers below firstId are never given out: with 1, the usual case, 0 can stand for no object.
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
        m_objects.SetCountZeroed(m_firstId);
        return m_objects.Add(object) - 1;
    }

    void Remove(u32 id) {
        ASSERT(m_objects[id] != nullptr);
        m_objects[id] = nullptr;
        m_freeIds.Add(id);
    }

    // Null for 0; any other number must be in use.
    T* Get(u32 id) const {
        T* object = Find(id);
        ASSERT(object != nullptr || id == 0);
        return object;
    }

    // Null for a number that is not in use, for those that come from outside.
    T* Find(u32 id) const { return id < m_objects.Count() ? m_objects[id] : nullptr; }

    u32 Count() const { return m_objects.Count(); }    // one more than the highest number ever in use

private:
    TArray<T*>  m_objects;
    TArray<u32> m_freeIds;
    u32         m_firstId = 1;
};
