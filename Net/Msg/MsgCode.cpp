#include "Net/Msg/MsgCode.h"

#include "Base/rtl/Log.h"

#include <bit>
#include <cstring>

static_assert(std::endian::native == std::endian::little, "numbers travel as they lie in memory");

void MsgDefErr(u32 code) {
    char text[32];
    StrPrintf(text, sizeof text, "MsgDefErr: %u", code);
    FATAL(text);
}

namespace {

// Where the values of a message that is sent come from: a record, in which each field has all its room...
class RecordSource {
public:
    RecordSource(const u32* record, u32 size)
        : m_code(record[0]), m_at(reinterpret_cast<const u8*>(record + 1)),
          m_end(reinterpret_cast<const u8*>(record) + size) {}

    const void* Words(u32 count) { return Area(count * 4); }
    const void* Bytes(u32, u32 room) { return Area(room); }
    const char16_t* Text(u32 room) { return static_cast<const char16_t*>(Area(room)); }
    void BeginRows() { m_firstRow = m_at; }
    void EndRows(u32 count, u32 maximum) {
        // Behind the rows lies the room of those that were not used; without rows nobody asks what lies there.
        m_at = count ? m_firstRow + u32(m_at - m_firstRow) / count * maximum : m_end;
    }
    bool IsAtEnd() const { return m_at == m_end; }

private:
    const void* Area(u32 size) {
        if (m_at > m_end || u32(m_end - m_at) < size)
            MsgDefErr(m_code);
        return std::exchange(m_at, m_at + size);
    }

    u32 m_code;
    const u8* m_at;
    const u8* m_end;
    const u8* m_firstRow = nullptr;
};

// ... or a list of arguments.
class ArgSource {
public:
    explicit ArgSource(std::span<const MsgArg> args) : m_args(args) {}

    const void* Words(u32 count) {
        for (u32 i = 0; i < count; ++i)
            m_words[i] = u32(Next());
        return m_words;
    }
    const void* Bytes(u32, u32) { return reinterpret_cast<const void*>(Next()); }
    const char16_t* Text(u32) { return reinterpret_cast<const char16_t*>(Next()); }
    void BeginRows() {}
    void EndRows(u32, u32) {}
    bool IsAtEnd() const { return m_at == m_args.size(); }

private:
    MsgArg Next() {
        if (IsAtEnd())
            MsgDefErr(u32(m_args[0]));
        return m_args[m_at++];
    }

    std::span<const MsgArg> m_args;
    size_t m_at = 1;
    u32 m_words[3];
};

void Append(std::vector<u8>& out, const void* data, u32 size) {
    const u8* bytes = static_cast<const u8*>(data);
    out.insert(out.end(), bytes, bytes + size);
}

u32 TakeCount(const void* word, u32 maximum) {
    u32 count;
    std::memcpy(&count, word, 4);
    ASSERT(count <= maximum);
    return count;
}

template <typename Source>
void Encode(const MsgFormat& format, Source source, std::vector<u8>& out) {
    const std::span<const u32> fields = format.Fields();
    u32 bytes = 0, room = 0;            // of the counted area that comes next
    u32 rows = 0, rowsLeft = 0, maxRows = 0;
    size_t firstOfRow = 0;
    for (size_t i = 0; i < fields.size(); ++i) {
        const MsgType type = MsgFieldType(fields[i]);
        const u32 maximum = MsgFieldMaximum(fields[i]);
        switch (type) {
        case MsgType::Word:
        case MsgType::OneWord:
            Append(out, source.Words(1), 4);
            break;
        case MsgType::TwoWords:
        case MsgType::ThreeWords:
            Append(out, source.Words(u32(type)), u32(type) * 4);
            break;
        case MsgType::Integer:
        case MsgType::Integer8:
            Append(out, source.Words(1), maximum);
            break;
        case MsgType::Blob:
        case MsgType::Blob9:
            Append(out, source.Bytes(maximum, maximum), maximum);
            break;
        case MsgType::Count: {
            const u32 count = TakeCount(source.Words(1), maximum);
            bytes = count * MsgFieldElement(fields[i]);
            room = maximum * MsgFieldElement(fields[i]);
            Append(out, &count, 2);
            break;
        }
        case MsgType::Data:
        case MsgType::Data10:
            Append(out, source.Bytes(bytes, room), bytes);
            break;
        case MsgType::Text: {
            const char16_t* text = source.Text(maximum * 2);
            u32 length = 0;
            while (length < maximum && text[length])
                ++length;
            ASSERT(length < maximum);
            Append(out, &length, 2);
            Append(out, text, length * 2);
            break;
        }
        case MsgType::Rows:
            rows = rowsLeft = TakeCount(source.Words(1), maximum);
            maxRows = maximum;
            Append(out, &rows, 1);
            source.BeginRows();
            firstOfRow = i + 1;
            if (!rows)
                i = fields.size();
            break;
        default:
            FATAL("A message has a field of an unknown type");
        }
        if (i + 1 == fields.size() && rowsLeft > 1) {
            --rowsLeft;
            i = firstOfRow - 1;
        }
    }
    if (maxRows)
        source.EndRows(rows, maxRows);
    if (!source.IsAtEnd())
        MsgDefErr(format.words[0]);
}

}  // namespace

void MsgEncodeRecord(const MsgFormat& format, const u32* record, u32 size, std::vector<u8>& out) {
    Encode(format, RecordSource(record, size), out);
}

void MsgEncodeArgs(const MsgFormat& format, std::span<const MsgArg> args, std::vector<u8>& out) {
    Encode(format, ArgSource(args), out);
}

namespace {

// Reads one message, of which at least the code is there.
class MessageReader {
public:
    MessageReader(std::span<const u8> bytes, u32* record)
        : m_start(bytes.data()), m_at(m_start), m_end(m_start + bytes.size()), m_record(record) {}

    u32 ReadCode(u32 mark) { return *m_record++ = Number(2) ^ mark; }

    enum Result { Complete, Incomplete, Broken };
    Result ReadFields(std::span<const u32> fields) {
        u32 bytes = 0, room = 0;        // of the counted area that comes next
        u32 rowsLeft = 0;
        size_t firstOfRow = 0;
        for (size_t i = 0; i < fields.size(); ++i) {
            const MsgType type = MsgFieldType(fields[i]);
            const u32 maximum = MsgFieldMaximum(fields[i]);
            switch (type) {
            case MsgType::Word:
            case MsgType::OneWord:
                if (!Copy(4, 4))
                    return Incomplete;
                break;
            case MsgType::TwoWords:
            case MsgType::ThreeWords:
                if (!Copy(u32(type) * 4, u32(type) * 4))
                    return Incomplete;
                break;
            case MsgType::Integer:
            case MsgType::Integer8:
                if (!Has(maximum))
                    return Incomplete;
                *m_record++ = Number(maximum);
                break;
            case MsgType::Blob:
            case MsgType::Blob9:
                if (!Copy(maximum, maximum))
                    return Incomplete;
                break;
            case MsgType::Count: {
                if (!Has(2))
                    return Incomplete;
                const u32 count = *m_record++ = Number(2);
                if (count > maximum)
                    return Broken;
                bytes = count * MsgFieldElement(fields[i]);
                room = maximum * MsgFieldElement(fields[i]);
                break;
            }
            case MsgType::Data:
            case MsgType::Data10:
                if (!Copy(bytes, room))
                    return Incomplete;
                break;
            case MsgType::Text: {
                if (!Has(2))
                    return Incomplete;
                const u32 length = Number(2);
                if (length >= maximum)
                    return Broken;
                char16_t* text = reinterpret_cast<char16_t*>(m_record);
                if (!Copy(length * 2, maximum * 2))
                    return Incomplete;
                text[length] = 0;
                break;
            }
            case MsgType::Rows:
                if (!Has(1))
                    return Incomplete;
                rowsLeft = *m_record++ = Number(1);
                if (rowsLeft > maximum)
                    return Broken;
                if (!rowsLeft)
                    return Complete;
                firstOfRow = i + 1;
                break;
            case MsgType::End:
                return Broken;
            }
            if (i + 1 == fields.size() && rowsLeft > 1) {
                --rowsLeft;
                i = firstOfRow - 1;
            }
        }
        return Complete;
    }

    u32 Used() const { return u32(m_at - m_start); }
    u32 Needed() const { return m_needed; }         // when incomplete: so many bytes before it is worth another look

private:
    bool Has(u32 size) {
        m_needed = Used() + size;
        return u32(m_end - m_at) >= size;
    }
    u32 Number(u32 size) {
        u32 value = 0;
        std::memcpy(&value, m_at, size);
        m_at += size;
        return value;
    }
    bool Copy(u32 size, u32 room) {
        if (!Has(size))
            return false;
        std::memcpy(m_record, m_at, size);
        m_at += size;
        m_record += room / 4;
        return true;
    }

    const u8* const m_start;
    const u8* m_at;
    const u8* const m_end;
    u32* m_record;
    u32 m_needed = 0;
};

}  // namespace

// With room for a message and a block of the stream nothing is moved, so that no copy of a secret stays behind.
MsgDecoder::MsgDecoder(const MsgProtocol* protocol, u32 largestRecord, u32 codeMark)
    : m_protocol(protocol), m_codeMark(codeMark), m_record((largestRecord + 3) / 4 + 1) {
    m_held.reserve(largestRecord + MsgDecoderBlock);
}

MsgDecoder::~MsgDecoder() {
    explicit_bzero(m_record.data(), m_record.size() * 4);
    explicit_bzero(m_held.data(), m_held.capacity());
}

bool MsgDecoder::Decode(std::span<const u8> bytes, void* user) {
    const bool continues = !m_held.empty();
    if (continues) {
        m_held.insert(m_held.end(), bytes.begin(), bytes.end());
        bytes = m_held;
    }
    const u8* const start = bytes.data();
    while (bytes.size() >= m_needed) {
        MessageReader reader(bytes, m_record.data());
        const u32 code = reader.ReadCode(m_codeMark);
        const MsgRecvEntry* entry = MsgProtocolGetRecvEntry(*m_protocol, code);
        if (!entry) {
            LogPrintf(LOG_ERROR, "Message %u is unknown; closing the connection", code);
            return Fail();
        }
        const auto result = reader.ReadFields(entry->format.Fields());
        if (result == MessageReader::Incomplete) {
            m_needed = reader.Needed();
            break;
        }
        if (result == MessageReader::Broken) {
            LogPrintf(LOG_ERROR, "Message %u is longer than allowed; closing the connection", code);
            return Fail();
        }
        if (!entry->handler(m_record.data(), user))
            return Fail();
        bytes = bytes.subspan(reader.Used());
        m_needed = 2;
    }
    if (continues)
        m_held.erase(m_held.begin(), m_held.begin() + (bytes.data() - start));
    else
        m_held.assign(bytes.begin(), bytes.end());
    return true;
}

bool MsgDecoder::Fail() {
    m_needed = ~0u;             // nothing is looked at any more
    m_held.clear();
    return false;
}
