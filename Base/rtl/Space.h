#pragma once
#include "Base/rtl/Types.h"

#include <type_traits>
#include <utility>

// Temporary buffers. Freed blocks of up to 64 KB are cached and reused, so frequent requests cause no allocations. A
// reused block still contains its old data.
void* SpaceAlloc(size_t size, bool zero = false);
void SpaceFree(void* block);

// A temporary buffer of trivial elements, which is freed automatically.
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
