#pragma once
#include "Base/rtl/Types.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <typeinfo>
#include <utility>

// Memory for elements of one size, for objects that are created and freed often. The element freed last is reused
// first. The memory is returned to the heap when the pool is destroyed.
class Pool {
public:
    constexpr Pool() = default;
    Pool(const Pool&) = delete;
    Pool& operator=(const Pool&) = delete;
    ~Pool() { Destroy(); }

    // Returns uninitialised memory. `tag` names the element's type in the heap's reports.
    void* Alloc(size_t elementSize, const char* tag) {
        if (!m_freeList)
            Grow(elementSize, tag);
        void* element = m_freeList;
        std::memcpy(&m_freeList, element, sizeof m_freeList);
        return element;
    }
    void Free(void* element) {
        std::memcpy(element, &m_freeList, sizeof m_freeList);
        m_freeList = element;
    }
    void Grow(size_t elementSize, const char* tag);
    void Destroy();

    u32 NewestBlockCapacity() const { return m_newestBlockCapacity; }    // in elements

private:
    struct alignas(16) Block { Block* previous; };

    void*  m_freeList = nullptr;    // a free element begins with the address of the next one, which may be unaligned
    Block* m_blockList = nullptr;
    u32    m_newestBlockCapacity = 0;
};

template <typename T>
class TPool {
    static_assert(alignof(T) <= 16);

public:
    // Without arguments, trivial elements are left uninitialised.
    template <typename... Args>
    T* Alloc(Args&&... args) {
        void* memory = m_pool.Alloc(ELEMENT_SIZE, typeid(T).name());
        if constexpr (sizeof...(Args) == 0)
            return new (memory) T;
        else
            return new (memory) T{std::forward<Args>(args)...};
    }
    void Free(T* element) {
        element->~T();
        m_pool.Free(element);
    }
    // Frees all memory at once, without destroying elements that are still in use.
    void Destroy() { m_pool.Destroy(); }

    u32 NewestBlockCapacity() const { return m_pool.NewestBlockCapacity(); }

private:
    static constexpr size_t ELEMENT_SIZE = std::max(sizeof(T), sizeof(void*));

    Pool m_pool;
};
