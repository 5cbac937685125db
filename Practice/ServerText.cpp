#include "Practice/ServerText.h"

#include "Base/rtl/Str.h"
#include "Engine/Text/TextFormat.h"
#include "Net/Conn/GcAuthMsg.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <cstring>
#include <span>
#include <string_view>

namespace {

// The names of the requests to the auth server. A question mark at the end marks a request for data.
constexpr struct { u32 code; const char* name; } AUTH_REQUESTS[] = {
    {0, "heartbeat"}, {1, "introduction"}, {2, "build"}, {5, "another address"}, {7, "delete character"},
    {9, "create character"}, {10, "play character"}, {11, "district counts"}, {12, "friend"}, {13, "log out"},
    {14, "online status"}, {15, "system information"}, {17, "text"}, {19, "system version"}, {21, "content?"},
    {22, "language"}, {23, "another mail"}, {24, "account's text"}, {25, "another password"}, {26, "friend"},
    {29, "open store"}, {31, "billing form"}, {32, "preferences"}, {33, "preferences size"}, {34, "details?"},
    {35, "chat filter check"}, {36, "link to the store"}, {37, "enter map"}, {38, "licence"}, {39, "prices?"},
    {40, "details"}, {41, "enter map"}, {42, "rename character"}, {43, "total?"}, {45, "close store"},
    {48, "prices for guests?"}, {50, "card answer"}, {51, "pay by phone"}, {52, "phone's terms?"}, {53, "offer?"},
    {54, "pay"}, {55, "paid rename"}, {56, "log in"},
};

// Requests to the auth server that contain passwords, card numbers or security answers
constexpr u32 SECRET_CODES[] = {AuthStoreBillingForm.MsgCode, AuthStoreLink.MsgCode, AuthMatrixAnswer.MsgCode,
                                AuthStorePhonePay.MsgCode, AuthStorePay.MsgCode};

std::string FindAuthRequest(u32 code) {
    for (const auto& request : AUTH_REQUESTS) {
        if (request.code == code)
            return request.name;
    }
    return "";
}

// Finds the name of a message in `codes`, the source text of an enumeration in MsgNames.h, such as
// "REQUEST_TALK = 63, REQUEST_WALK = 68,". Returns the name without the prefix and in lower case, such as "walk", or ""
// if the code is unknown.
std::string FindName(std::string_view codes, std::string_view prefix, u32 code) {
    const size_t end = codes.find(StrFormat(" = %u,", code));
    if (end == codes.npos)
        return "";
    const size_t start = codes.rfind(prefix, end) + prefix.size();
    std::string name(codes.substr(start, end - start));
    for (char& letter : name)
        letter = letter == '_' ? ' ' : char(std::tolower(letter));
    return name;
}

// Describes the fields of a decoded message. The functions below describe the fields at `m_position` and advance it
// past them.
class FieldReader {
public:
    FieldReader(const u32* record, bool showsBytes) : m_position(record), m_showsBytes(showsBytes) {}

    // `fields` is the format of the message. A list takes up two entries: its maximum length, and the type of its
    // elements. The fields after MsgType::Rows repeat until the end of the message.
    std::string DescribeFields(std::span<const u32> fields) {
        std::string text;
        for (size_t i = 0; i < fields.size(); ++i) {
            const u32 field = fields[i];
            if (!text.empty())
                text += ", ";
            if (MsgFieldType(field) == MsgType::Rows)
                return text + DescribeRows(fields.subspan(i + 1));
            if (MsgFieldType(field) == MsgType::Count) {
                text += DescribeList(field);
                ++i;                                // the type isn't needed
            } else {
                text += DescribeField(field);
            }
        }
        return text;
    }

private:
    std::string DescribeFloats(u32 count) {
        std::string text;
        for (u32 i = 0; i < count; ++i)
            text += StrFormat(i ? ", %g" : "%g", f64(std::bit_cast<f32>(*m_position++)));
        return text;
    }

    // Formats have two codes for numbers of the type f32: that of MsgField<f32>, and that of MsgFloatBits.
    static bool IsFloat(u32 field) {
        return MsgFieldType(field) == MsgType::Word ? MsgFieldElementSize(field) == 1 : field == MsgFloatBits::Codes[0];
    }

    // Describes a string that is transmitted as its number in two characters, or else in full.
    static std::string DescribeText(const char16_t* text) {
        const bool isNumber = text[0] & WORD_BIT_MORE && text[1] && !text[2];
        if (!isNumber) {
            std::string shown = StrToUtf8(text);
            std::ranges::replace(shown, '\n', '|');      // each message is a single line
            return "\"" + shown + "\"";
        }
        const u32 high = (text[0] & ~WORD_BIT_MORE) - WORD_VALUE_BASE, low = text[1] - WORD_VALUE_BASE;
        return StrFormat("text %u", high * WORD_VALUE_RANGE + low);
    }

    std::string DescribeField(u32 field) {
        const u32 maximum = MsgFieldMaximum(field);
        switch (MsgFieldType(field)) {
        case MsgType::Word:
        case MsgType::Integer:
            return IsFloat(field) ? DescribeFloats(1) : StrFormat("%u", *m_position++);
        case MsgType::TwoWords:
            return DescribeFloats(2);
        case MsgType::ThreeWords:
            return DescribeFloats(3);
        case MsgType::Blob:
        case MsgType::Blob9: {
            const std::span bytes(reinterpret_cast<const u8*>(m_position), maximum);
            m_position += maximum / 4;              // the maximum is in bytes
            return m_showsBytes ? DescribeBlob(bytes) : StrFormat("<%u bytes>", maximum);
        }
        case MsgType::Text: {
            const auto text = reinterpret_cast<const char16_t*>(m_position);
            m_position += maximum / 2;              // the maximum is in letters of 2 bytes
            return DescribeText(text);
        }
        default:
            return StrFormat("%u", *m_position++);
        }
    }

    static std::string DescribeBlob(std::span<const u8> bytes) {
        std::string text = "<";
        while (!bytes.empty() && !bytes.back())
            bytes = bytes.first(bytes.size() - 1);
        for (u8 byte : bytes)
            text += StrFormat("%02x", byte);
        return text + ">";
    }

    // A list always takes up the space of its maximum number of elements.
    std::string DescribeList(u32 field) {
        const u32 count = *m_position++, elementSize = MsgFieldElementSize(field);
        const u32* const elements = m_position;
        m_position += MsgFieldMaximum(field) * elementSize / 4;
        if (elementSize == 1 && !m_showsBytes)
            return StrFormat("<%u bytes>", count);
        std::string text = "[";
        for (u32 i = 0; i < count; ++i) {
            u32 value = 0;
            std::memcpy(&value, reinterpret_cast<const u8*>(elements) + i * elementSize, elementSize);
            text += StrFormat(i ? ", %u" : "%u", value);
        }
        return text + "]";
    }

    std::string DescribeRows(std::span<const u32> fields) {
        std::string text = "[";
        for (u32 remainingRows = *m_position++; remainingRows; --remainingRows)
            text += "(" + DescribeFields(fields) + ")";
        return text + "]";
    }

    const u32* m_position;                          // counts in words of 4 bytes
    const bool m_showsBytes;
};

}  // namespace

std::string ServerNameMessage(const char* server, char direction, u32 code) {
    const bool isAuth = std::string_view(server) == "auth";
    if (direction == '<')
        return isAuth ? FindAuthRequest(code) : FindName(GameRequestText, "REQUEST_", code);
    return FindName(isAuth ? AuthMsgText : GameMsgText, "MSG_", code);
}

std::string ServerDescribeMessage(const char* server, char direction, const MsgFormat& format, const u32* record,
                                  bool isComplete) {
    const u32 code = record[0];
    const bool isSecret =
        direction == '<' && std::string_view(server) == "auth" && std::ranges::count(SECRET_CODES, code);
    const std::string fields =
        isSecret && !isComplete ? "..." : FieldReader(record + 1, isComplete).DescribeFields(format.Fields());
    return ServerDescribe(server, direction, code, ServerNameMessage(server, direction, code), fields);
}

std::string ServerDescribe(const char* server, char direction, u32 code, const std::string& name,
                           const std::string& fields) {
    return StrFormat("%s %c %3u %-19s %s", server, std::string(1, direction).c_str(), code, name.c_str(),
                     fields.c_str());
}
