#include "Base/rtl/Str.h"

#include <charconv>
#include <cmath>

namespace {

// A conversion specification, such as %-5u.
struct Spec {
    bool alignLeft = false, showPlus = false, showSpace = false, alternateForm = false, fillWithZeros = false;
    u32  width = 0;
    s32  precision = -1;
    char letter = 0;
};

// Larger values in a format are reduced to these.
constexpr u32 MAX_WIDTH = 4096;
constexpr s32 MAX_PRECISION = 300;

}

// Writes as much of the text as fits into the buffer, and counts all of its characters.
template <typename Char>
class Formatter {
public:
    Formatter(Char* buffer, size_t capacity, FormatArgs arguments)
        : m_buffer(buffer), m_maxLength(capacity ? capacity - 1 : 0), m_arguments(arguments) {}

    size_t Run(const Char* format) {
        while (*format) {
            if (*format != '%') {
                Put(*format++);
            } else if (format[1] == '%') {
                Put('%');
                format += 2;
            } else {
                format = WriteField(format + 1);
            }
        }
        return m_length;
    }

private:
    // Skips size prefixes, such as l or I64. The arguments have their own sizes.
    static void SkipSizePrefix(const Char*& format) {
        while (*format == 'h' || *format == 'l' || *format == 'L' || *format == 'w' || *format == 'z' ||
               *format == 'j' || *format == 't' || *format == 'I') {
            const bool mayHaveDigits = *format == 'I';
            ++format;
            if (mayHaveDigits && ((format[0] == '6' && format[1] == '4') || (format[0] == '3' && format[1] == '2')))
                format += 2;
        }
    }

    // Writes the next argument. `format` is the part of the format after the %. Returns what follows the directive.
    const Char* WriteField(const Char* format) {
        Spec spec;
        for (;; ++format) {
            if (*format == '-')
                spec.alignLeft = true;
            else if (*format == '+')
                spec.showPlus = true;
            else if (*format == ' ')
                spec.showSpace = true;
            else if (*format == '#')
                spec.alternateForm = true;
            else if (*format == '0')
                spec.fillWithZeros = true;
            else
                break;
        }
        s32 width = ReadNumber(format);
        spec.alignLeft |= width < 0;
        spec.width = std::min<u32>(u32(std::abs(width)), MAX_WIDTH);
        if (*format == '.') {
            ++format;
            spec.precision = ReadNumber(format);
        }
        SkipSizePrefix(format);
        if (!*format)
            return format;
        spec.letter = char(*format++);
        if (const FormatArg* argument = TakeArgument())
            WriteArgument(spec, *argument);
        return format;
    }

    // Reads a number from the format, or from the next argument if the format has a *.
    s32 ReadNumber(const Char*& format) {
        if (*format == '*') {
            ++format;
            const FormatArg* argument = TakeArgument();
            return argument ? s32(std::clamp<s64>(s64(argument->m_integer), -s64(MAX_WIDTH), MAX_WIDTH)) : 0;
        }
        s32 number = 0;
        for (; *format >= '0' && *format <= '9'; ++format)
            number = std::min<s32>(number * 10 + (*format - '0'), MAX_WIDTH);
        return number;
    }

    // Returns null if there are no more arguments.
    const FormatArg* TakeArgument() {
        return m_nextArgument < m_arguments.size() ? &m_arguments[m_nextArgument++] : nullptr;
    }

    void WriteArgument(const Spec& spec, const FormatArg& argument) {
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

    void WriteCharacter(const Spec& spec, u64 value, u32 size) {
        const char narrow = char(value);
        const char16_t wide = char16_t(value);
        if (size == 1)
            WriteText(spec, &narrow, 1);
        else
            WriteText(spec, &wide, 1);
    }

    // Returns what a hexadecimal or octal number begins with.
    static const char* GetBasePrefix(const Spec& spec, u64 value) {
        if (!spec.alternateForm || !value)
            return "";
        if (spec.letter == 'o')
            return "0";
        return spec.letter == 'x' ? "0x" : "0X";
    }

    void WriteInteger(const Spec& spec, const FormatArg& argument) {
        // `m_integer` has 64 bits, of which the highest may be unused. Shift them out and back in again, as zeros for
        // the unsigned value and as copies of the sign for the signed one.
        const u32 unusedBits = 64 - 8 * argument.m_size;
        const u64 unsignedValue = argument.m_integer << unusedBits >> unusedBits;
        const s64 signedValue = s64(argument.m_integer << unusedBits) >> unusedBits;
        // For letters that don't say whether the number is signed, the type of the argument decides.
        const s64 value = argument.m_kind == FormatArg::Kind::Signed ? signedValue : s64(unsignedValue);
        switch (spec.letter) {
        case 'c':
        case 'C':
            WriteCharacter(spec, unsignedValue, argument.m_size);
            break;
        case 'x':
        case 'X':
            WriteDigits(spec, unsignedValue, 16, GetBasePrefix(spec, unsignedValue));
            break;
        case 'o':
            WriteDigits(spec, unsignedValue, 8, GetBasePrefix(spec, unsignedValue));
            break;
        case 'p':
            WritePointer(spec, unsignedValue);
            break;
        case 'u':
            WriteDigits(spec, unsignedValue, 10, "");
            break;
        case 'e': case 'E': case 'f': case 'F': case 'g': case 'G':
            WriteFloat(spec, f64(value));
            break;
        case 'd':
        case 'i':
            WriteSigned(spec, signedValue);
            break;
        default:
            WriteSigned(spec, value);
            break;
        }
    }

    static const char* GetSign(const Spec& spec, bool isNegative) {
        if (isNegative)
            return "-";
        if (spec.showPlus)
            return "+";
        return spec.showSpace ? " " : "";
    }

    void WriteSigned(const Spec& spec, s64 value) {
        WriteDigits(spec, value < 0 ? 0 - u64(value) : u64(value), 10, GetSign(spec, value < 0));
    }

    // Writes an integer with at least as many digits as the precision says. With a precision of 0, the number 0 has no
    // digits at all.
    void WriteDigits(const Spec& spec, u64 value, int base, const char* prefix) {
        char digits[64 + MAX_PRECISION];
        char* end = std::to_chars(digits, std::end(digits), value, base).ptr;
        size_t count = value == 0 && spec.precision == 0 ? 0 : size_t(end - digits);
        if (spec.letter == 'X' || spec.letter == 'p')
            ToUpper(digits, count);
        size_t minCount = size_t(std::clamp(spec.precision, 0, MAX_PRECISION));
        WriteNumber(spec, prefix, minCount > count ? minCount - count : 0, digits, count, spec.precision < 0);
    }

    void WritePointer(Spec spec, u64 address) {
        spec.letter = 'p';
        spec.precision = 8;
        WriteDigits(spec, address, 16, "");
    }

    void WriteFloat(const Spec& spec, f64 value) {
        char lowerLetter = char(spec.letter | 0x20);            // the bit that distinguishes upper and lower case
        std::chars_format form = std::chars_format::general;
        if (lowerLetter == 'e')
            form = std::chars_format::scientific;
        else if (lowerLetter == 'f')
            form = std::chars_format::fixed;
        constexpr size_t maxDigitsBeforePoint = 400;            // the largest f64 has 309
        char digits[maxDigitsBeforePoint + MAX_PRECISION];
        int precision = spec.precision < 0 ? 6 : std::min(spec.precision, MAX_PRECISION);
        char* end = std::to_chars(digits, std::end(digits), std::fabs(value), form, precision).ptr;
        if (spec.letter >= 'A' && spec.letter <= 'Z')
            ToUpper(digits, size_t(end - digits));
        const char* sign = GetSign(spec, std::signbit(value));
        constexpr size_t zeroCount = 0;
        const bool mayFillWithZeros = std::isfinite(value);     // not before "inf" or "nan"
        WriteNumber(spec, sign, zeroCount, digits, size_t(end - digits), mayFillWithZeros);
    }

    static void ToUpper(char* text, size_t length) {
        for (size_t i = 0; i < length; ++i)
            if (text[i] >= 'a' && text[i] <= 'z')
                text[i] -= 32;
    }

    // Writes a prefix, at least `zeroCount` zeros, and `digitCount` digits.
    void WriteNumber(const Spec& spec, const char* prefix, size_t zeroCount, const char* digits, size_t digitCount,
                     bool mayFillWithZeros) {
        size_t length = StrLen(prefix) + zeroCount + digitCount;
        size_t fillCount = spec.width > length ? spec.width - length : 0;
        if (spec.fillWithZeros && !spec.alignLeft && mayFillWithZeros) {
            zeroCount += fillCount;
            fillCount = 0;
        }
        if (!spec.alignLeft)
            PutRepeated(' ', fillCount);
        while (*prefix)
            Put(Char(*prefix++));
        PutRepeated('0', zeroCount);
        for (size_t i = 0; i < digitCount; ++i)
            Put(Char(digits[i]));
        if (spec.alignLeft)
            PutRepeated(' ', fillCount);
    }

    // Returns the length of a string after its conversion, without writing it.
    template <typename TextChar>
    size_t MeasureText(const TextChar* text, size_t length) {
        const size_t start = m_length, maxLength = m_maxLength;
        m_maxLength = 0;                            // as if the buffer were full: characters are only counted
        PutText(text, length);
        const size_t convertedLength = m_length - start;
        m_maxLength = maxLength;
        m_length = start;
        return convertedLength;
    }

    // Returns the length of a string that ends with a 0, or `maxLength` if that is less.
    template <typename TextChar>
    static size_t GetLength(const TextChar* text, size_t maxLength) {
        size_t length = 0;
        while (length < maxLength && text[length])
            ++length;
        return length;
    }

    template <typename TextChar>
    void WriteText(const Spec& spec, const TextChar* text, size_t length) {
        static constexpr TextChar nullText[] = {'(', 'n', 'u', 'l', 'l', ')', 0};
        if (!text) {
            text = nullText;
            length = FormatArg::NO_LENGTH;
        }
        size_t maxLength = spec.precision < 0 ? FormatArg::NO_LENGTH : size_t(spec.precision);
        if (length == FormatArg::NO_LENGTH)
            length = GetLength(text, maxLength);
        length = std::min(length, maxLength);

        size_t start = m_length;
        if (spec.width && !spec.alignLeft) {
            // The spaces come first, but their number depends on the length of the converted text.
            const size_t convertedLength = MeasureText(text, length);
            PutRepeated(' ', spec.width > convertedLength ? spec.width - convertedLength : 0);
        }
        PutText(text, length);
        if (spec.alignLeft && m_length - start < spec.width)
            PutRepeated(' ', spec.width - (m_length - start));
    }

    // Writes a string, and converts it if it isn't in the encoding of the output: UTF-8 or UTF-16.
    template <typename TextChar>
    void PutText(const TextChar* text, size_t length) {
        const TextChar* end = text + length;
        if constexpr (sizeof(TextChar) == sizeof(Char)) {       // the same encoding
            while (text != end)
                Put(Char(*text++));
        } else if constexpr (sizeof(TextChar) == 1) {           // UTF-8 to UTF-16
            while (text != end)
                if (char16_t c = StrUtf8DecodeChar(&text, end))
                    Put(c);
        } else {                                                // UTF-16 to UTF-8
            for (; text != end; ++text) {
                char bytes[3];
                const size_t byteCount = StrUtf8EncodeChar(bytes, *text);
                for (size_t i = 0; i < byteCount; ++i)
                    Put(bytes[i]);
            }
        }
    }

    void PutRepeated(char c, size_t count) {
        while (count-- > 0)
            Put(Char(c));
    }

    void Put(Char c) {
        if (m_length < m_maxLength)
            m_buffer[m_length] = c;
        ++m_length;
    }

    Char*      m_buffer;
    size_t     m_maxLength;     // of the text in the buffer, without the terminator
    size_t     m_length = 0;    // of the whole text so far
    FormatArgs m_arguments;
    size_t     m_nextArgument = 0;
};

namespace {

template <typename Char>
size_t Format(Char* buffer, size_t capacity, const Char* format, FormatArgs arguments) {
    size_t length = Formatter<Char>(buffer, capacity, arguments).Run(format);
    if (capacity)
        buffer[std::min(length, capacity - 1)] = 0;
    return length;
}

}

size_t FormatText(char* buffer, size_t capacity, const char* format, FormatArgs arguments) {
    return Format(buffer, capacity, format, arguments);
}

size_t FormatText(char16_t* buffer, size_t capacity, const char16_t* format, FormatArgs arguments) {
    return Format(buffer, capacity, format, arguments);
}
