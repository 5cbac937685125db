#pragma once
#include "Base/rtl/Types.h"

#include <span>
#include <string>
#include <string_view>
#include <type_traits>

// The formatter behind StrPrintf, the log and crash reports. Formats are written as for printf, but each argument has a
// type: %s accepts both 8-bit and UTF-16 text (so does %S), %u accepts any width, and a wrong letter results in odd
// text instead of a crash. %p prints at least eight upper-case hexadecimal digits.

class FormatArg {
public:
    enum class Kind : u8 { Signed, Unsigned, Float, Text, WideText, Pointer };

    template <typename T>
        requires(std::is_integral_v<T> || std::is_enum_v<T>)
    constexpr FormatArg(T value)
        : m_kind(std::is_signed_v<Integer<T>> ? Kind::Signed : Kind::Unsigned), m_size(sizeof(T)),
          m_integer(u64(value)) {}
    constexpr FormatArg(f64 value) : m_kind(Kind::Float), m_size(8), m_float(value) {}
    constexpr FormatArg(const char* text) : m_kind(Kind::Text), m_length(NO_LENGTH), m_text(text) {}
    constexpr FormatArg(const char16_t* text) : m_kind(Kind::WideText), m_length(NO_LENGTH), m_wide(text) {}
    FormatArg(std::string_view text) : m_kind(Kind::Text), m_length(text.size()), m_text(text.data()) {}
    FormatArg(std::u16string_view text) : m_kind(Kind::WideText), m_length(text.size()), m_wide(text.data()) {}
    FormatArg(const std::string& text) : FormatArg(std::string_view(text)) {}
    FormatArg(const std::u16string& text) : FormatArg(std::u16string_view(text)) {}
    constexpr FormatArg(const void* pointer) : m_kind(Kind::Pointer), m_size(8), m_pointer(pointer) {}
    constexpr FormatArg(std::nullptr_t) : FormatArg(static_cast<const void*>(nullptr)) {}

private:
    template <typename Char> friend class Formatter;

    template <typename T, bool = std::is_enum_v<T>> struct IntegerOf { using Type = T; };
    template <typename T> struct IntegerOf<T, true> { using Type = std::underlying_type_t<T>; };
    template <typename T> using Integer = typename IntegerOf<T>::Type;
    static constexpr size_t NO_LENGTH = ~size_t(0);

    Kind   m_kind;
    u8     m_size = 0;
    size_t m_length = 0;
    union {
        u64             m_integer;
        f64             m_float;
        const char*     m_text;
        const char16_t* m_wide;
        const void*     m_pointer;
    };
};

using FormatArgs = std::span<const FormatArg>;

// Returns the length of the whole text, without the terminator. Writes as much as fits into `buffer`, always with a
// terminator unless `capacity` is 0. 8-bit text is UTF-8. Arguments are converted to the encoding of the buffer.
size_t FormatText(char* buffer, size_t capacity, const char* format, FormatArgs arguments);
size_t FormatText(char16_t* buffer, size_t capacity, const char16_t* format, FormatArgs arguments);
