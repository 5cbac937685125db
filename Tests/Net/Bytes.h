/*
 * Converts between byte strings and hexadecimal text.
 */
#pragma once
#include "Base/rtl/Types.h"

#include <string>

// Converts hexadecimal digits to bytes. Spaces and line ends are ignored.
inline std::string Bytes(const std::string& digits) {
    std::string bytes;
    std::string pair;
    for (char c : digits) {
        if (!isxdigit(c))
            continue;
        // Digits pair up across separators, so "0206 2A" gives three bytes. An odd last digit is
        // dropped.
        pair += c;
        if (pair.size() == 2) {
            bytes += char(std::stoi(pair, nullptr, 16));
            pair.clear();
        }
    }
    return bytes;
}

inline std::string Hex(const std::string& bytes) {
    std::string digits;
    for (char c : bytes) {
        // Without the cast, a negative char would give a negative index.
        digits += "0123456789ABCDEF"[u8(c) >> 4];
        digits += "0123456789ABCDEF"[u8(c) & 15];
    }
    return digits;
}
