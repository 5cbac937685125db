#pragma once
#include "Base/rtl/Types.h"

#include <type_traits>
#include <utility>

// Work buffers for the length of one piece of work. Returned blocks of up to 64 KB are kept and lent again, so that
// a steady stream of requests costs no allocation. A lent block holds whatever its last user left in it.
void* SpaceAlloc(size_t size, bool zero = false);
void SpaceFree(void* block);

// Such a buffer of plain elements, given back at the end of its life.
template <typename T>
class TSpace {
    static_assert(std::is_trivially_copyable_v<T> && std::is_trivially_destructible_v<T>);

public:
    explicit TSpace(size_t count, bool zero = false)
        : m_data(count ? static_cast<T*>(SpaceAlloc(count * sizeof(T), zero)) : nullptr), m_count(count) {}
    TSpace(const TSpace&) = delete;
    TSpace& operator=(const TSpace&) = delete;
    ~TSpace() {
        if (m_data)
            SpaceFree(m_data);
    }

    T* Data() { return m_data; }
    size_t Count() const { return m_count; }
    T* begin() { return m_data; }
    T* end() { return m_data + m_count; }
    T& operator[](size_t index) {
        ASSERT(index < m_count);
        return m_data[index];
    }

private:
    T*     m_data;
    size_t m_count;
};
