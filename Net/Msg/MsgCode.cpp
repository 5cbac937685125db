#include "Net/Msg/MsgCode.h"

#include "Base/rtl/Log.h"

#include <bit>
#include <cstring>

static_assert(std::endian::native == std::endian::little, "numbers are sent in the byte order of the memory");

void MsgDefErr(u32 code) {
    char text[32];
    StrPrintf(text, sizeof text, "MsgDefErr: %u", code);
    FATAL(text);
}

namespace {

// Reads the values of a message from a record, in which each field takes up its maximum size.
class RecordSource {
public:
    RecordSource(const u32* record, u32 size)
        : m_code(record[0]), m_position(reinterpret_cast<const u8*>(record + 1)),
          m_end(reinterpret_cast<const u8*>(record) + size) {}

    const void* ReadWords(u32 count) { return Read(count * 4); }
    const void* ReadBytes(u32 maxSize) { return Read(maxSize); }
    const char16_t* ReadText(u32 maxSize) { return static_cast<const char16_t*>(Read(maxSize)); }
    void BeginRows() { m_firstRow = m_position; }
    void EndRows(u32 count, u32 maximum) {
        // Skip the space for unused rows. Without any rows, their size is unknown, but they are the last field.
        const u32 usedSize = u32(m_position - m_firstRow);
        m_position = count ? m_firstRow + usedSize / count * maximum : m_end;
    }
    bool IsAtEnd() const { return m_position == m_end; }

private:
    const void* Read(u32 size) {
        if (m_position > m_end || u32(m_end - m_position) < size)
            MsgDefErr(m_code);
        return std::exchange(m_position, m_position + size);
    }

    u32 m_code;
    const u8* m_position;
    const u8* m_end;
    const u8* m_firstRow = nullptr;
};

// Reads the values of a message from a list of arguments.
class ArgSource {
public:
    explicit ArgSource(std::span<const MsgArg> args) : m_args(args) {}

    const void* ReadWords(u32 count) {
        for (u32 i = 0; i < count; ++i)
            m_words[i] = u32(Next());
        return m_words;
    }
    const void* ReadBytes(u32) { return reinterpret_cast<const void*>(Next()); }
    const char16_t* ReadText(u32) { return reinterpret_cast<const char16_t*>(Next()); }
    void BeginRows() {}
    void EndRows(u32, u32) {}
    bool IsAtEnd() const { return m_nextIndex == m_args.size(); }

private:
    MsgArg Next() {
        if (IsAtEnd())
            MsgDefErr(u32(m_args[0]));
        return m_args[m_nextIndex++];
    }

    std::span<const MsgArg> m_args;
    size_t m_nextIndex = 1;
    u32 m_words[3];
};

void Append(std::vector<u8>& encoded, const void* data, u32 size) {
    const u8* bytes = static_cast<const u8*>(data);
    encoded.insert(encoded.end(), bytes, bytes + size);
}

u32 ToCount(const void* word, u32 maximum) {
    u32 count;
    std::memcpy(&count, word, 4);
    ASSERT(count <= maximum);
    return count;
}

template <typename Source>
void Encode(const MsgFormat& format, Source source, std::vector<u8>& encoded) {
    const std::span<const u32> fields = format.Fields();
    u32 listSize = 0, maxListSize = 0;          // in bytes, for the Data after a Count
    u32 rowCount = 0, remainingRows = 0, maxRows = 0;
    size_t firstRowField = 0;
    for (size_t i = 0; i < fields.size(); ++i) {
        const MsgType type = MsgFieldType(fields[i]);
        const u32 maximum = MsgFieldMaximum(fields[i]);
        switch (type) {
        case MsgType::Word:
        case MsgType::OneWord:
            Append(encoded, source.ReadWords(1), 4);
            break;
        case MsgType::TwoWords:
        case MsgType::ThreeWords:
            Append(encoded, source.ReadWords(u32(type)), u32(type) * 4);
            break;
        case MsgType::Integer:
        case MsgType::Integer8:
            Append(encoded, source.ReadWords(1), maximum);
            break;
        case MsgType::Blob:
        case MsgType::Blob9:
            Append(encoded, source.ReadBytes(maximum), maximum);
            break;
        case MsgType::Count: {
            const u32 count = ToCount(source.ReadWords(1), maximum);
            listSize = count * MsgFieldElement(fields[i]);
            maxListSize = maximum * MsgFieldElement(fields[i]);
            Append(encoded, &count, 2);
            break;
        }
        case MsgType::Data:
        case MsgType::Data10:
            Append(encoded, source.ReadBytes(maxListSize), listSize);
            break;
        case MsgType::Text: {
            const char16_t* text = source.ReadText(maximum * 2);
            u32 length = 0;
            while (length < maximum && text[length])
                ++length;
            ASSERT(length < maximum);
            Append(encoded, &length, 2);
            Append(encoded, text, length * 2);
            break;
        }
        case MsgType::Rows:
            rowCount = remainingRows = ToCount(source.ReadWords(1), maximum);
            maxRows = maximum;
            Append(encoded, &rowCount, 1);
            source.BeginRows();
            firstRowField = i + 1;
            if (!rowCount)
                i = fields.size();              // skip the fields of the rows, which are the last ones
            break;
        default:
            FATAL("A message has a field of an unknown type");
        }
        // After the last field of a row, continue with the first field of the next row.
        if (i + 1 == fields.size() && remainingRows > 1) {
            --remainingRows;
            i = firstRowField - 1;
        }
    }
    if (maxRows)
        source.EndRows(rowCount, maxRows);
    if (!source.IsAtEnd())
        MsgDefErr(format.words[0]);
}

}  // namespace

void MsgEncodeRecord(const MsgFormat& format, const u32* record, u32 size, std::vector<u8>& encoded) {
    Encode(format, RecordSource(record, size), encoded);
}

void MsgEncodeArgs(const MsgFormat& format, std::span<const MsgArg> args, std::vector<u8>& encoded) {
    Encode(format, ArgSource(args), encoded);
}

namespace {

// Reads a message, of which at least the code must be available.
class MessageReader {
public:
    MessageReader(std::span<const u8> bytes, u32* record)
        : m_start(bytes.data()), m_position(m_start), m_end(m_start + bytes.size()), m_record(record) {}

    u32 ReadCode(u32 flag) { return *m_record++ = ReadNumber(2) ^ flag; }

    enum Result { Complete, Incomplete, Invalid };
    Result ReadFields(std::span<const u32> fields) {
        u32 listSize = 0, maxListSize = 0;      // in bytes, for the Data after a Count
        u32 remainingRows = 0;
        size_t firstRowField = 0;
        for (size_t i = 0; i < fields.size(); ++i) {
            const MsgType type = MsgFieldType(fields[i]);
            const u32 maximum = MsgFieldMaximum(fields[i]);
            switch (type) {
            case MsgType::Word:
            case MsgType::OneWord:
                if (!CopyToRecord(4, 4))
                    return Incomplete;
                break;
            case MsgType::TwoWords:
            case MsgType::ThreeWords:
                if (!CopyToRecord(u32(type) * 4, u32(type) * 4))
                    return Incomplete;
                break;
            case MsgType::Integer:
            case MsgType::Integer8:
                if (!IsAvailable(maximum))
                    return Incomplete;
                *m_record++ = ReadNumber(maximum);
                break;
            case MsgType::Blob:
            case MsgType::Blob9:
                if (!CopyToRecord(maximum, maximum))
                    return Incomplete;
                break;
            case MsgType::Count: {
                if (!IsAvailable(2))
                    return Incomplete;
                const u32 count = *m_record++ = ReadNumber(2);
                if (count > maximum)
                    return Invalid;
                listSize = count * MsgFieldElement(fields[i]);
                maxListSize = maximum * MsgFieldElement(fields[i]);
                break;
            }
            case MsgType::Data:
            case MsgType::Data10:
                if (!CopyToRecord(listSize, maxListSize))
                    return Incomplete;
                break;
            case MsgType::Text: {
                if (!IsAvailable(2))
                    return Incomplete;
                const u32 length = ReadNumber(2);
                if (length >= maximum)
                    return Invalid;
                char16_t* text = reinterpret_cast<char16_t*>(m_record);
                if (!CopyToRecord(length * 2, maximum * 2))
                    return Incomplete;
                text[length] = 0;
                break;
            }
            case MsgType::Rows:
                if (!IsAvailable(1))
                    return Incomplete;
                remainingRows = *m_record++ = ReadNumber(1);
                if (remainingRows > maximum)
                    return Invalid;
                if (!remainingRows)
                    return Complete;
                firstRowField = i + 1;
                break;
            case MsgType::End:
                return Invalid;
            }
            // After the last field of a row, continue with the first field of the next row.
            if (i + 1 == fields.size() && remainingRows > 1) {
                --remainingRows;
                i = firstRowField - 1;
            }
        }
        return Complete;
    }

    u32 UsedSize() const { return u32(m_position - m_start); }
    // If the message is incomplete, returns how many bytes must be available before the next attempt.
    u32 NeededSize() const { return m_neededSize; }

private:
    // Returns true if this many more bytes have been received, and remembers how many that makes from the start.
    bool IsAvailable(u32 size) {
        m_neededSize = UsedSize() + size;
        return u32(m_end - m_position) >= size;
    }
    u32 ReadNumber(u32 size) {
        u32 value = 0;
        std::memcpy(&value, m_position, size);
        m_position += size;
        return value;
    }
    // Copies a field to the record, where it takes up `maxSize` bytes.
    bool CopyToRecord(u32 size, u32 maxSize) {
        if (!IsAvailable(size))
            return false;
        std::memcpy(m_record, m_position, size);
        m_position += size;
        m_record += maxSize / 4;
        return true;
    }

    const u8* const m_start;
    const u8* m_position;
    const u8* const m_end;
    u32* m_record;
    u32 m_neededSize = 0;
};

}  // namespace

// Reserve enough memory for an incomplete message and a block of the stream. If the buffer had to grow, a copy of
// secrets could remain in the old memory.
MsgDecoder::MsgDecoder(const MsgProtocol* protocol, u32 maxRecordSize, u32 codeFlag)
    : m_protocol(protocol), m_codeFlag(codeFlag), m_record((maxRecordSize + 3) / 4 + 1) {
    m_incomplete.reserve(maxRecordSize + MsgDecoderBlockSize);
}

MsgDecoder::~MsgDecoder() {
    explicit_bzero(m_record.data(), m_record.size() * 4);
    explicit_bzero(m_incomplete.data(), m_incomplete.capacity());
}

bool MsgDecoder::Decode(std::span<const u8> bytes, void* user) {
    const bool continuesMessage = !m_incomplete.empty();
    if (continuesMessage) {
        m_incomplete.insert(m_incomplete.end(), bytes.begin(), bytes.end());
        bytes = m_incomplete;
    }
    const u8* const firstByte = bytes.data();
    while (bytes.size() >= m_neededSize) {
        MessageReader reader(bytes, m_record.data());
        const u32 code = reader.ReadCode(m_codeFlag);
        const MsgRecvEntry* entry = MsgProtocolGetRecvEntry(*m_protocol, code);
        if (!entry) {
            LogPrintf(LOG_ERROR, "Message %u is unknown; closing the connection", code);
            return Fail();
        }
        const auto result = reader.ReadFields(entry->format.Fields());
        if (result == MessageReader::Incomplete) {
            m_neededSize = reader.NeededSize();
            break;
        }
        if (result == MessageReader::Invalid) {
            LogPrintf(LOG_ERROR, "Message %u is longer than allowed; closing the connection", code);
            return Fail();
        }
        if (!entry->handler(m_record.data(), user))
            return Fail();
        bytes = bytes.subspan(reader.UsedSize());
        m_neededSize = 2;
    }
    if (continuesMessage)
        m_incomplete.erase(m_incomplete.begin(), m_incomplete.begin() + (bytes.data() - firstByte));
    else
        m_incomplete.assign(bytes.begin(), bytes.end());
    return true;
}

bool MsgDecoder::Fail() {
    m_neededSize = ~0u;            // ignore all further data
    m_incomplete.clear();
    return false;
}
