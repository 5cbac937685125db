#include "Host/HostClock.h"
#include "Host/HostInternal.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iconv.h>
#include <langinfo.h>
#include <locale.h>
#include <optional>
#include <time.h>

namespace {

constexpr u64 TICKS_PER_SECOND = 10'000'000;            // of a file time
constexpr s64 SECONDS_TO_1970 = 11'644'473'600;         // from 1601

// Returns the usual 8-bit code page for a language. `isTraditional` only matters for Chinese.
u32 GetCodePage(std::string_view language, bool isTraditional) {
    // Each language has two letters, and a space before the next one.
    static const struct { u32 codePage; std::string_view languages; } codePages[] = {
        {949, "ko"}, {932, "ja"}, {1250, "cs hr hu pl ro sk sl sq"}, {1251, "be bg mk ru sr uk"},
    };
    if (language == "zh")
        return isTraditional ? 950 : 936;
    for (const auto& row : codePages) {
        for (size_t begin = 0; begin < row.languages.size(); begin += 3) {
            if (row.languages.substr(begin, 2) == language)
                return row.codePage;
        }
    }
    return 1252;
}

// Values of HostLocale::clockFormat.
enum : u32 { HAS_24_HOURS = 1, HAS_MARKER = 2, HAS_TWO_DIGITS = 4 };        // marker: "PM", for example

// Finds out how the user's locale writes the time. Its format contains conversions such as %H, as for strftime.
u32 ReadClockFormat() {
    constexpr const char* with24Hours = "HkRT";             // %R and %T contain %H
    constexpr const char* withMarker = "pPr";               // %r contains %p
    constexpr const char* withOneDigit = "kl";              // hours before 10 have no leading zero
    constexpr const char* modifiers = "EO-_0^#";            // can be between the percent sign and the letter
    locale_t times = newlocale(LC_TIME_MASK, "", nullptr);
    const std::string format = times ? nl_langinfo_l(T_FMT, times) : "%H:%M:%S";
    if (times)
        freelocale(times);
    bool has24Hours = false, hasMarker = false, hasOneDigit = false;
    for (size_t i = 0; i + 1 < format.size(); ++i) {
        if (format[i] != '%')
            continue;
        i = format.find_first_not_of(modifiers, i + 1);
        if (i == std::string::npos)
            break;
        has24Hours |= std::strchr(with24Hours, format[i]) != nullptr;
        hasMarker |= std::strchr(withMarker, format[i]) != nullptr;
        hasOneDigit |= std::strchr(withOneDigit, format[i]) != nullptr;
    }
    u32 clockFormat = hasOneDigit ? 0 : HAS_TWO_DIGITS;
    if (has24Hours)
        clockFormat |= HAS_24_HOURS;
    else if (hasMarker)
        clockFormat |= HAS_MARKER;
    return clockFormat;
}

// Returns the user's language and territory, such as "de_AT". The environment variables can contain more, such as
// "de_AT.UTF-8@euro".
std::string_view ReadLocaleName() {
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        const char* value = std::getenv(variable);
        if (value && *value) {
            const std::string_view name = value;
            return name.substr(0, name.find_first_of(".@"));
        }
    }
    return {};
}

// Returns true if the system can convert text from and to the code page.
bool HasCodePage(u32 codePage) {
    const iconv_t converter = iconv_open("UTF-16LE", ("CP" + std::to_string(codePage)).c_str());
    if (converter == iconv_t(-1))
        return false;
    iconv_close(converter);
    return true;
}

// Returns American English if the environment doesn't name a usable locale.
HostLocale ReadLocale() {
    HostLocale locale = {"en", "US", 1252, ReadClockFormat(), false};
    const std::string_view name = ReadLocaleName();
    const size_t languageEnd = std::min(name.find('_'), name.size());
    const std::string_view language = name.substr(0, languageEnd);
    if (language.size() < 2 || language.size() >= sizeof locale.language || name == "POSIX")
        return locale;
    std::memset(locale.language, 0, sizeof locale.language);
    std::memset(locale.territory, 0, sizeof locale.territory);
    language.copy(locale.language, sizeof locale.language - 1);
    if (languageEnd < name.size())
        name.substr(languageEnd + 1).copy(locale.territory, sizeof locale.territory - 1);
    const std::string_view territory = locale.territory;
    locale.isTraditional = territory == "TW" || territory == "HK" || territory == "MO";
    locale.codePage = GetCodePage(language, locale.isTraditional);
    // Small systems lack the tables of most code pages. Use the Western European one instead, so that fewer characters
    // are replaced by question marks.
    if (!HasCodePage(locale.codePage))
        locale.codePage = 1252;
    return locale;
}

// Converts single characters between UTF-16 and the 8-bit code page.
class Converter {
public:
    enum Direction { ToAnsi, ToWide };
    explicit Converter(Direction direction) {
        const std::string codePage = "CP" + std::to_string(HostLocaleGet().codePage);
        for (const char* name : {codePage.c_str(), "ISO-8859-1"}) {
            m_iconv = direction == ToWide ? iconv_open("UTF-16LE", name) : iconv_open(name, "UTF-16LE");
            if (m_iconv != iconv_t(-1))
                return;
        }
    }
    ~Converter() {
        if (m_iconv != iconv_t(-1))
            iconv_close(m_iconv);
    }
    Converter(const Converter&) = delete;
    Converter& operator=(const Converter&) = delete;

    // Converts one character of `size` bytes. Returns the number of bytes written, or 0 if the target encoding lacks
    // the character.
    size_t Convert(const void* from, size_t size, void* to, size_t capacity) {
        if (m_iconv == iconv_t(-1))
            return 0;
        char* in = static_cast<char*>(const_cast<void*>(from));
        char* out = static_cast<char*>(to);
        size_t remaining = capacity;
        if (iconv(m_iconv, &in, &size, &out, &remaining) == size_t(-1) || size) {
            iconv(m_iconv, nullptr, nullptr, nullptr, nullptr);         // forgets an incomplete character
            return 0;
        }
        return capacity - remaining;
    }

private:
    iconv_t m_iconv = iconv_t(-1);
};

// Converts a character to the local code page. Returns its length in bytes. Characters that the code page lacks become
// a question mark.
size_t ConvertToAnsi(Converter& converter, const char16_t* character, size_t units, char (&bytes)[8]) {
    const size_t length = converter.Convert(character, units * sizeof(char16_t), bytes, sizeof bytes);
    if (length)
        return length;
    bytes[0] = '?';
    return 1;
}

// Converts the first character of a string in the local code page. `length` receives its length in bytes. Returns the
// number of UTF-16 units. An invalid byte becomes a question mark.
size_t ConvertToWide(Converter& converter, const char* text, size_t& length, char16_t (&units)[4]) {
    // East Asian code pages have characters of two bytes, whose first byte can't be converted alone.
    const size_t maxLength = text[1] ? 2 : 1;
    for (length = 1; length <= maxLength; ++length) {
        const size_t size = converter.Convert(text, length, units, sizeof units);
        if (size)
            return size / sizeof(char16_t);
    }
    length = 1;
    units[0] = u'?';
    return 1;
}

// Writes text to memory of a limited size, and counts how much would be needed.
template <typename Unit>
struct TextOutput {
    Unit* out;
    u32   capacity;
    u32   needed = 0;

    void Append(const Unit* units, size_t count) {
        for (size_t i = 0; i < count; ++i, ++needed) {
            if (needed < capacity)
                out[needed] = units[i];
        }
    }
};

} // namespace

u64 HostClockCounter() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return u64(now.tv_sec) * 1'000'000'000 + u64(now.tv_nsec);
}

u64 HostClockFrequency() {
    return 1'000'000'000;
}

u32 HostClockMs() {
    return u32(HostClockCounter() / 1'000'000);
}

u64 HostClockFileTime() {
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return HostFileTimeFromUnix(now);
}

u64 HostFileTimeFromUnix(const timespec& time) {
    const s64 seconds = time.tv_sec + SECONDS_TO_1970;
    return seconds < 0 ? 0 : u64(seconds) * TICKS_PER_SECOND + u64(time.tv_nsec) / 100;
}

u64 HostClockToLocal(u64 fileTime) {
    const time_t seconds = s64(fileTime / TICKS_PER_SECOND) - SECONDS_TO_1970;
    tm local;
    tzset();                                            // localtime_r alone wouldn't notice a change of the time zone
    if (!localtime_r(&seconds, &local))
        return fileTime;
    return fileTime + u64(s64(local.tm_gmtoff) * s64(TICKS_PER_SECOND));
}

const HostLocale& HostLocaleGet() {
    static const HostLocale locale = ReadLocale();
    return locale;
}

u32 HostAnsiFromWide(char* out, u32 capacity, const char16_t* text) {
    std::optional<Converter> converter;                 // opened by the first character that needs it
    TextOutput<char> output = {out, capacity};
    while (*text) {
        char bytes[8] = {char(*text)};
        if (*text < 0x80) {
            output.Append(bytes, 1);
            ++text;
            continue;
        }
        if (!converter)
            converter.emplace(Converter::ToAnsi);
        const bool isPair = (text[0] & 0xFC00) == 0xD800 && (text[1] & 0xFC00) == 0xDC00;
        const size_t units = isPair ? 2 : 1;
        const size_t length = ConvertToAnsi(*converter, text, units, bytes);
        output.Append(bytes, length);
        text += units;
    }
    return output.needed;
}

u32 HostAnsiToWide(char16_t* out, u32 capacity, const char* text) {
    std::optional<Converter> converter;                 // opened by the first character that needs it
    TextOutput<char16_t> output = {out, capacity};
    while (*text) {
        char16_t units[4] = {char16_t(*text)};
        if (u8(*text) < 0x80) {
            output.Append(units, 1);
            ++text;
            continue;
        }
        if (!converter)
            converter.emplace(Converter::ToWide);
        size_t length;
        const size_t unitCount = ConvertToWide(*converter, text, length, units);
        output.Append(units, unitCount);
        text += length;
    }
    return output.needed;
}
