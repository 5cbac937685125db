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
constexpr s64 SECONDS_TO1970 = 11'644'473'600;          // from 1601

u32 CodePageOf(std::string_view language, bool traditionalChinese) {
    static const struct { u32 codePage; std::string_view languages; } table[] = {
        {949, "ko"}, {932, "ja"}, {1250, "cs hr hu pl ro sk sl sq"}, {1251, "be bg mk ru sr uk"},
    };
    if (language == "zh")
        return traditionalChinese ? 950 : 936;
    for (const auto& row : table) {
        for (size_t at = 0; at < row.languages.size(); at += 3) {
            if (row.languages.substr(at, 2) == language)
                return row.codePage;
        }
    }
    return 1252;
}

// 1 a 24-hour clock, 2 a marker for the half of the day, 4 hours of two digits.
u32 ClockFormat() {
    locale_t times = newlocale(LC_TIME_MASK, "", nullptr);
    const std::string format = times ? nl_langinfo_l(T_FMT, times) : "%H:%M:%S";
    if (times)
        freelocale(times);
    bool hours24 = false, marker = false, oneDigit = false;
    for (size_t i = 0; i + 1 < format.size(); ++i) {
        if (format[i] != '%')
            continue;
        i = format.find_first_not_of("EO-_0^#", i + 1);
        if (i == std::string::npos)
            break;
        hours24 |= std::strchr("HkRT", format[i]) != nullptr;
        marker |= std::strchr("pPr", format[i]) != nullptr;
        oneDigit |= std::strchr("kl", format[i]) != nullptr;
    }
    return (hours24 ? 1 : marker ? 2 : 0) | (oneDigit ? 0 : 4);
}

HostLocale ReadLocale() {
    HostLocale locale = {"en", "US", 1252, ClockFormat(), false};
    std::string_view name;
    for (const char* variable : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
        const char* value = std::getenv(variable);
        if (value && *value) {
            name = value;
            break;
        }
    }
    name = name.substr(0, name.find_first_of(".@"));
    const size_t split = std::min(name.find('_'), name.size());
    const std::string_view language = name.substr(0, split);
    if (language.size() < 2 || language.size() >= sizeof locale.language || name == "POSIX")
        return locale;
    std::memset(locale.language, 0, sizeof locale.language);
    std::memset(locale.territory, 0, sizeof locale.territory);
    language.copy(locale.language, sizeof locale.language - 1);
    if (split < name.size())
        name.substr(split + 1).copy(locale.territory, sizeof locale.territory - 1);
    const std::string_view territory = locale.territory;
    locale.isTraditional = territory == "TW" || territory == "HK" || territory == "MO";
    locale.codePage = CodePageOf(language, locale.isTraditional);
    // Small systems lack the tables of most code pages: there English says more than question marks.
    const iconv_t converter = iconv_open("UTF-16LE", ("CP" + std::to_string(locale.codePage)).c_str());
    if (converter == iconv_t(-1))
        locale.codePage = 1252;
    else
        iconv_close(converter);
    return locale;
}

// One conversion between UTF-16 and the 8-bit code page.
class Converter {
public:
    explicit Converter(bool toWide) {
        const std::string codePage = "CP" + std::to_string(HostLocaleGet().codePage);
        for (const char* name : {codePage.c_str(), "ISO-8859-1"}) {
            m_iconv = toWide ? iconv_open("UTF-16LE", name) : iconv_open(name, "UTF-16LE");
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

    // One character of size bytes; the bytes written, 0 when it has no counterpart.
    size_t Convert(const void* from, size_t size, void* to, size_t room) {
        if (m_iconv == iconv_t(-1))
            return 0;
        char* in = static_cast<char*>(const_cast<void*>(from));
        char* out = static_cast<char*>(to);
        const size_t whole = room;
        if (iconv(m_iconv, &in, &size, &out, &room) == size_t(-1) || size) {
            iconv(m_iconv, nullptr, nullptr, nullptr, nullptr);
            return 0;
        }
        return whole - room;
    }

private:
    iconv_t m_iconv = iconv_t(-1);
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
    const s64 seconds = time.tv_sec + SECONDS_TO1970;
    return seconds < 0 ? 0 : u64(seconds) * TICKS_PER_SECOND + u64(time.tv_nsec) / 100;
}

u64 HostClockToLocal(u64 fileTime) {
    const time_t seconds = s64(fileTime / TICKS_PER_SECOND) - SECONDS_TO1970;
    tm local;
    tzset();                                            // localtime_r alone keeps the zone of its first call
    if (!localtime_r(&seconds, &local))
        return fileTime;
    return fileTime + u64(s64(local.tm_gmtoff) * s64(TICKS_PER_SECOND));
}

const HostLocale& HostLocaleGet() {
    static const HostLocale locale = ReadLocale();
    return locale;
}

u32 HostAnsiFromWide(char* out, u32 n, const char16_t* text) {
    std::optional<Converter> converter;                 // opened by the first character that needs it
    u32 needed = 0;
    for (; *text; ++text) {
        char bytes[8] = {char(*text)};
        size_t count = 1;
        if (*text >= 0x80) {
            if (!converter)
                converter.emplace(false);
            const bool pair = (text[0] & 0xFC00) == 0xD800 && (text[1] & 0xFC00) == 0xDC00;
            count = converter->Convert(text, pair ? 4 : 2, bytes, sizeof bytes);
            if (!count)
                bytes[count++] = '?';
            text += pair;
        }
        for (size_t i = 0; i < count; ++i, ++needed) {
            if (needed < n)
                out[needed] = bytes[i];
        }
    }
    return needed;
}

u32 HostAnsiToWide(char16_t* out, u32 n, const char* text) {
    std::optional<Converter> converter;
    u32 needed = 0;
    for (; *text; ++text) {
        char16_t units[4] = {char16_t(*text)};
        size_t count = 1;
        if (u8(*text) >= 0x80) {
            if (!converter)
                converter.emplace(true);
            // The Far Eastern code pages have characters of two bytes; the first alone has no counterpart.
            count = converter->Convert(text, 1, units, sizeof units) / 2;
            if (!count && text[1]) {
                count = converter->Convert(text, 2, units, sizeof units) / 2;
                text += count != 0;
            }
            if (!count)
                units[count++] = u'?';
        }
        for (size_t i = 0; i < count; ++i, ++needed) {
            if (needed < n)
                out[needed] = units[i];
        }
    }
    return needed;
}
