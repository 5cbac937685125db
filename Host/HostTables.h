#pragma once
#include "Base/rtl/Types.h"

#include <algorithm>
#include <cstring>

// Reads the tables that compilers write into programs. Reading beyond the end returns 0.
struct HostTables {
    const u8* at = nullptr;
    const u8* end = nullptr;

    template <typename T>
    T Take() {
        T value = {};
        if (size_t(end - at) < sizeof value) {
            at = end;
            return value;
        }
        std::memcpy(&value, at, sizeof value);
        at += sizeof value;
        return value;
    }
    u64 Uleb() {
        u64 value = 0;
        for (u32 shift = 0; at < end; shift += 7) {
            const u8 part = *at++;
            if (shift < 64)
                value |= u64(part & 0x7F) << shift;
            if (!(part & 0x80))
                break;
        }
        return value;
    }
    s64 Sleb() {
        s64 value = 0;
        for (u32 shift = 0; at < end;) {
            const u8 part = *at++;
            if (shift < 64)
                value |= s64(part & 0x7F) << shift;
            shift += 7;
            if (part & 0x80)
                continue;
            if ((part & 0x40) && shift < 64)
                value |= -(s64(1) << shift);
            break;
        }
        return value;
    }
    const char* Text() {
        const void* zero = std::memchr(at, 0, size_t(end - at));
        if (!zero) {
            at = end;
            return "";
        }
        const char* text = reinterpret_cast<const char*>(at);
        at = static_cast<const u8*>(zero) + 1;
        return text;
    }
    void Skip(u64 size) { at += std::min(size, u64(end - at)); }
    HostTables Part(u64 offset, u64 size) const {
        const u64 whole = u64(end - at);
        if (offset > whole)
            return {};
        return {at + offset, at + offset + std::min(size, whole - offset)};
    }
};
