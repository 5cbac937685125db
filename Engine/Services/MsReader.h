#pragma once
#include "Base/rtl/Types.h"

#include <cstring>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

// Reads little-endian values from a chunk of a map or a model. Reading beyond the end returns zero or empty values, and
// HasFailed returns true from then on. So one check at the end of a section is enough.
class MsReader {
public:
    MsReader() = default;
    explicit MsReader(std::span<const u8> data) : m_next(data.data()), m_end(data.data() + data.size()) {}

    size_t BytesLeft() const { return size_t(m_end - m_next); }
    bool HasFailed() const { return m_failed; }
    void Fail() {
        m_failed = true;
        m_next = m_end;
    }

    std::span<const u8> Take(u64 size) {
        if (size > BytesLeft()) {
            Fail();
            return {};
        }
        const u8* start = m_next;
        m_next += size;
        return {start, size_t(size)};
    }
    void Skip(u64 size) { Take(size); }

    template <typename T>
    T Get() {
        static_assert(std::is_trivially_copyable_v<T>);
        T value{};
        if (std::span<const u8> bytes = Take(sizeof(T)); !bytes.empty())
            std::memcpy(static_cast<void*>(&value), bytes.data(), sizeof(T));
        return value;
    }

    // T must have no padding, since the elements are copied directly.
    template <typename T>
    std::vector<T> GetMany(u64 count) {
        static_assert(std::is_trivially_copyable_v<T>);
        std::vector<T> values;
        if (count > BytesLeft() / sizeof(T)) {
            Fail();
            return values;
        }
        values.resize(size_t(count));
        if (count)
            std::memcpy(static_cast<void*>(values.data()), Take(count * sizeof(T)).data(), size_t(count) * sizeof(T));
        return values;
    }

    std::string GetText() { return GetString<char>(); }
    std::u16string GetTextW() { return GetString<char16_t>(); }

private:
    template <typename C>
    std::basic_string<C> GetString() {
        std::basic_string<C> text;
        for (;;) {
            const C c = Get<C>();
            if (m_failed)
                return {};
            if (!c)
                return text;
            text += c;
        }
    }

    const u8* m_next = nullptr;
    const u8* m_end = nullptr;
    bool      m_failed = false;
};
