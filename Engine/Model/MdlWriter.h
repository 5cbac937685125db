/*
 * Appends raw copies of values to one growing byte buffer; a field whose value is known only later
 * can be put as a placeholder and overwritten through Replace.
 */
#pragma once
#include "Base/rtl/Types.h"

#include <cstring>
#include <span>
#include <type_traits>
#include <vector>

// Assembles the contents of a chunk.
class MdlWriter {
public:
    size_t Size() const { return bytes.size(); }
    void PutBytes(std::span<const u8> data) { bytes.insert(bytes.end(), data.begin(), data.end()); }

    template <typename T>
    void Put(const T& value) {
        static_assert(std::is_trivially_copyable_v<T>);
        PutBytes({reinterpret_cast<const u8*>(&value), sizeof(T)});
    }
    // T must have no padding.
    template <typename T>
    void PutMany(const std::vector<T>& values) {
        static_assert(std::is_trivially_copyable_v<T>);
        // Only the elements are written, without their count.
        PutBytes({reinterpret_cast<const u8*>(values.data()), values.size() * sizeof(T)});
    }
    // The offset is what Size() returned just before the placeholder was put.
    template <typename T>
    void Replace(size_t offset, const T& value) {
        ASSERT(offset + sizeof(T) <= bytes.size());
        // Copies bytes because the offset may not be aligned for T.
        std::memcpy(&bytes[offset], &value, sizeof(T));
    }

    std::vector<u8> bytes;
};
