#include "Base/rtl/Str.h"

#include <charconv>

namespace {

struct Spec {
    bool left = false, plus = false, space = false, alternate = false, zeros = false;
    u32  width = 0;
    s32  precision = -1;
    char letter = 0;
};

// Wider than any field that makes sense; a format that asks for more gets this.
constexpr u32 MAX_WIDTH = 4096;
constexpr s32 MAX_PRECISION = 300;

}

// Writes what fits and counts the rest.
template <typename Char>
class Formatter {
public:
    Formatter(Char* out, size_t n, FormatArgs arguments) : m_out(out), m_room(n ? n - 1 : 0), m_arguments(arguments) {}

    size_t Run(const Char* format) {
        while (*format) {
            if (*format != '%') {
                Put(*format++);
            } else if (format[1] == '%') {
                Put('%');
                format += 2;
            } else {
                format = Field(format + 1);
            }
        }
        return m_length;
    }

private:
    const Char* Field(const Char* at) {
        Spec spec;
        for (;; ++at) {
            if (*at == '-')
                spec.left = true;
            else if (*at == '+')
                spec.plus = true;
            else if (*at == ' ')
                spec.space = true;
            else if (*at == '#')
                spec.alternate = true;
            else if (*at == '0')
                spec.zeros = true;
            else
                break;
        }
        s32 width = Number(at);
        spec.left |= width < 0;
        spec.width = std::min<u32>(u32(std::abs(width)), MAX_WIDTH);
        if (*at == '.') {
            ++at;
            spec.precision = Number(at);
        }
        // The argument knows its width.
        while (*at == 'h' || *at == 'l' || *at == 'L' || *at == 'w' || *at == 'z' || *at == 'j' || *at == 't' ||
               *at == 'I') {
            bool sized = *at++ == 'I';
            if (sized && ((at[0] == '6' && at[1] == '4') || (at[0] == '3' && at[1] == '2')))
                at += 2;
        }
        if (!*at)
            return at;
        spec.letter = char(*at++);
        if (const FormatArg* argument = Next())
            Write(spec, *argument);
        return at;
    }

    s32 Number(const Char*& at) {
        if (*at == '*') {
            ++at;
            const FormatArg* argument = Next();
            return argument ? s32(std::clamp<s64>(s64(argument->m_integer), -s64(MAX_WIDTH), MAX_WIDTH)) : 0;
        }
        s32 number = 0;
        for (; *at >= '0' && *at <= '9'; ++at)
            number = std::min<s32>(number * 10 + (*at - '0'), MAX_WIDTH);
        return number;
    }

    const FormatArg* Next() { return m_next < m_arguments.size() ? &m_arguments[m_next++] : nullptr; }

    void Write(const Spec& spec, const FormatArg& argument) {
        switch (argument.m_kind) {
        case FormatArg::Kind::Text:
            WriteText(spec, argument.m_text, argument.m_length);
            break;
        case FormatArg::Kind::WideText:
            WriteText(spec, argument.m_wide, argument.m_length);
            break;
        case FormatArg::Kind::Float:
            WriteFloat(spec, argument.m_float);
            break;
        case FormatArg::Kind::Pointer:
            WritePointer(spec, u64(argument.m_pointer));
            break;
        case FormatArg::Kind::Signed:
        case FormatArg::Kind::Unsigned:
            WriteInteger(spec, argument);
            break;
        }
    }

    void WriteInteger(const Spec& spec, const FormatArg& argument) {
        u32 unusedBits = 64 - 8 * argument.m_size;
        u64 bits = argument.m_integer << unusedBits >> unusedBits;
        s64 value = argument.m_kind == FormatArg::Kind::Signed ? s64(argument.m_integer << unusedBits) >> unusedBits
                                                               : s64(bits);
        switch (spec.letter) {
        case 'c':
        case 'C': {
            char narrow = char(bits);
            char16_t wide = char16_t(bits);
            argument.m_size == 1 ? WriteText(spec, &narrow, 1) : WriteText(spec, &wide, 1);
            break;
        }
        case 'x':
        case 'X':
            WriteDigits(spec, bits, 16, spec.alternate && bits ? (spec.letter == 'x' ? "0x" : "0X") : "");
            break;
        case 'o':
            WriteDigits(spec, bits, 8, spec.alternate && bits ? "0" : "");
            break;
        case 'p':
            WritePointer(spec, bits);
            break;
        case 'u':
            WriteDigits(spec, bits, 10, "");
            break;
        case 'e': case 'E': case 'f': case 'F': case 'g': case 'G':
            WriteFloat(spec, f64(value));
            break;
        default: {
            // %d of an unsigned number shows it as the signed one of the same width.
            s64 shown = spec.letter == 'd' || spec.letter == 'i' ? s64(bits << unusedBits) >> unusedBits : value;
            WriteDigits(spec, shown < 0 ? 0 - u64(shown) : u64(shown), 10, Sign(spec, shown < 0));
            break;
        }
        }
    }

    static const char* Sign(const Spec& spec, bool negative) {
        return negative ? "-" : spec.plus ? "+" : spec.space ? " " : "";
    }

    void WriteDigits(const Spec& spec, u64 value, int base, const char* prefix) {
        char digits[64 + MAX_PRECISION];
        char* end = std::to_chars(digits, std::end(digits), value, base).ptr;
        size_t count = value == 0 && spec.precision == 0 ? 0 : size_t(end - digits);
        if (spec.letter == 'X' || spec.letter == 'p')
            Upper(digits, count);
        size_t least = size_t(std::clamp(spec.precision, 0, MAX_PRECISION));
        WriteNumber(spec, prefix, least > count ? least - count : 0, digits, count, spec.precision < 0);
    }

    void WritePointer(Spec spec, u64 address) {
        spec.letter = 'p';
        spec.precision = 8;
        WriteDigits(spec, address, 16, "");
    }

    void WriteFloat(const Spec& spec, f64 value) {
        char lower = char(spec.letter | 0x20);
        std::chars_format form = lower == 'e'   ? std::chars_format::scientific
                                 : lower == 'f' ? std::chars_format::fixed
                                                : std::chars_format::general;
        char digits[MAX_PRECISION + 400];
        f64 size = std::fabs(value);
        int precision = spec.precision < 0 ? 6 : std::min(spec.precision, MAX_PRECISION);
        char* end = std::to_chars(digits, std::end(digits), size, form, precision).ptr;
        if (spec.letter >= 'A' && spec.letter <= 'Z')
            Upper(digits, size_t(end - digits));
        WriteNumber(spec, Sign(spec, std::signbit(value)), 0, digits, size_t(end - digits), std::isfinite(value));
    }

    static void Upper(char* text, size_t count) {
        for (size_t i = 0; i < count; ++i)
            if (text[i] >= 'a' && text[i] <= 'z')
                text[i] -= 32;
    }

    void WriteNumber(const Spec& spec, const char* prefix, size_t zeros, const char* digits, size_t count,
                     bool mayFillWithZeros) {
        size_t length = StrLen(prefix) + zeros + count;
        size_t fill = spec.width > length ? spec.width - length : 0;
        if (spec.zeros && !spec.left && mayFillWithZeros) {
            zeros += fill;
            fill = 0;
        }
        if (!spec.left)
            Repeat(' ', fill);
        while (*prefix)
            Put(Char(*prefix++));
        Repeat('0', zeros);
        for (size_t i = 0; i < count; ++i)
            Put(Char(digits[i]));
        if (spec.left)
            Repeat(' ', fill);
    }

    template <typename In>
    void WriteText(const Spec& spec, const In* text, size_t length) {
        static constexpr In none[] = {'(', 'n', 'u', 'l', 'l', ')', 0};
        if (!text) {
            text = none;
            length = FormatArg::NO_LENGTH;
        }
        size_t most = spec.precision < 0 ? FormatArg::NO_LENGTH : size_t(spec.precision);
        if (length == FormatArg::NO_LENGTH)
            for (length = 0; length < most && text[length];)
                ++length;
        length = std::min(length, most);

        size_t before = m_length;
        if (spec.width && !spec.left) {
            // What it takes is known once it is written: write it without room first.
            size_t room = std::exchange(m_room, 0);
            PutText(text, length);
            size_t taken = m_length - before;
            m_room = room;
            m_length = before;
            Repeat(' ', spec.width > taken ? spec.width - taken : 0);
        }
        PutText(text, length);
        if (spec.left && m_length - before < spec.width)
            Repeat(' ', spec.width - (m_length - before));
    }

    template <typename In>
    void PutText(const In* text, size_t length) {
        const In* end = text + length;
        if constexpr (sizeof(In) == sizeof(Char)) {
            while (text != end)
                Put(Char(*text++));
        } else if constexpr (sizeof(In) == 1) {
            while (text != end)
                if (char16_t c = StrUtf8Take(&text, end))
                    Put(c);
        } else {
            for (char bytes[3]; text != end; ++text)
                for (size_t i = 0, count = StrUtf8Put(bytes, *text); i < count; ++i)
                    Put(bytes[i]);
        }
    }

    void Repeat(char c, size_t count) {
        while (count-- > 0)
            Put(Char(c));
    }

    void Put(Char c) {
        if (m_length < m_room)
            m_out[m_length] = c;
        ++m_length;
    }

    Char*      m_out;
    size_t     m_room;
    size_t     m_length = 0;
    FormatArgs m_arguments;
    size_t     m_next = 0;
};

namespace {

template <typename Char>
size_t Format(Char* out, size_t n, const Char* format, FormatArgs arguments) {
    size_t length = Formatter<Char>(out, n, arguments).Run(format);
    if (n)
        out[std::min(length, n - 1)] = 0;
    return length;
}

}

size_t FormatText(char* out, size_t n, const char* format, FormatArgs arguments) {
    return Format(out, n, format, arguments);
}

size_t FormatText(char16_t* out, size_t n, const char16_t* format, FormatArgs arguments) {
    return Format(out, n, format, arguments);
}
