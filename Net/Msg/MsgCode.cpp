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
        const u8* field = m_position;
        m_position += size;
        return field;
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

// Returns the size of a field in words. Its type must be Word, OneWord, TwoWords or ThreeWords.
constexpr u32 GetWordCount(MsgType type) {
    static_assert(u32(MsgType::OneWord) == 1 && u32(MsgType::TwoWords) == 2 && u32(MsgType::ThreeWords) == 3);
    return type == MsgType::Word ? 1 : u32(type);
}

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

// Encodes the fields of a message one after another, except Rows.
template <typename Source>
class FieldEncoder {
public:
    FieldEncoder(Source& source, std::vector<u8>& encoded) : m_source(source), m_encoded(encoded) {}

    void Encode(u32 field) {
        const MsgType type = MsgFieldType(field);
        const u32 maximum = MsgFieldMaximum(field);
        switch (type) {
        case MsgType::Word:
        case MsgType::OneWord:
        case MsgType::TwoWords:
        case MsgType::ThreeWords: {
            const u32 wordCount = GetWordCount(type);
            return Append(m_encoded, m_source.ReadWords(wordCount), wordCount * 4);
        }
        case MsgType::Integer:
        case MsgType::Integer8:
            return Append(m_encoded, m_source.ReadWords(1), maximum);
        case MsgType::Blob:
        case MsgType::Blob9:
            return Append(m_encoded, m_source.ReadBytes(maximum), maximum);
        case MsgType::Count: {
            const u32 count = ToCount(m_source.ReadWords(1), maximum);
            m_listSize = count * MsgFieldElementSize(field);
            m_maxListSize = maximum * MsgFieldElementSize(field);
            return Append(m_encoded, &count, 2);
        }
        case MsgType::Data:
        case MsgType::Data10:
            return Append(m_encoded, m_source.ReadBytes(m_maxListSize), m_listSize);
        case MsgType::Text: {
            const char16_t* text = m_source.ReadText(maximum * 2);
            u32 length = 0;
            while (length < maximum && text[length])
                ++length;
            ASSERT(length < maximum);
            Append(m_encoded, &length, 2);
            return Append(m_encoded, text, length * 2);
        }
        default:
            FATAL("A message has a field of an unknown type");
        }
    }

private:
    Source& m_source;
    std::vector<u8>& m_encoded;
    u32 m_listSize = 0, m_maxListSize = 0;      // in bytes, for the Data after a Count
};

// Returns the position of the Rows field, or the number of fields if there is none. All fields after it belong to the
// rows.
size_t FindRows(std::span<const u32> fields) {
    return size_t(std::ranges::find(fields, MsgType::Rows, MsgFieldType) - fields.begin());
}

template <typename Source>
void Encode(const MsgFormat& format, Source source, std::vector<u8>& encoded) {
    const std::span<const u32> fields = format.Fields();
    const size_t rowsIndex = FindRows(fields);
    FieldEncoder encoder(source, encoded);
    for (u32 field : fields.first(rowsIndex))
        encoder.Encode(field);
    if (rowsIndex != fields.size()) {
        const u32 maxRows = MsgFieldMaximum(fields[rowsIndex]);
        const u32 rowCount = ToCount(source.ReadWords(1), maxRows);
        Append(encoded, &rowCount, 1);
        source.BeginRows();
        for (u32 row = 0; row < rowCount; ++row) {
            for (u32 field : fields.subspan(rowsIndex + 1))
                encoder.Encode(field);
        }
        source.EndRows(rowCount, maxRows);
    }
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
        const size_t rowsIndex = FindRows(fields);
        const Result result = ReadEach(fields.first(rowsIndex));
        if (result != Complete || rowsIndex == fields.size())
            return result;
        if (!IsAvailable(1))
            return Incomplete;
        const u32 rowCount = *m_record++ = ReadNumber(1);
        if (rowCount > MsgFieldMaximum(fields[rowsIndex]))
            return Invalid;
        for (u32 row = 0; row < rowCount; ++row) {
            const Result rowResult = ReadEach(fields.subspan(rowsIndex + 1));
            if (rowResult != Complete)
                return rowResult;
        }
        return Complete;
    }

    u32 UsedSize() const { return u32(m_position - m_start); }
    // If the message is incomplete, returns how many bytes must be available before the next attempt.
    u32 NeededSize() const { return m_neededSize; }

private:
    Result ReadEach(std::span<const u32> fields) {
        for (u32 field : fields) {
            const Result result = ReadField(field);
            if (result != Complete)
                return result;
        }
        return Complete;
    }

    // Reads any field except Rows.
    Result ReadField(u32 field) {
        const MsgType type = MsgFieldType(field);
        const u32 maximum = MsgFieldMaximum(field);
        switch (type) {
        case MsgType::Word:
        case MsgType::OneWord:
        case MsgType::TwoWords:
        case MsgType::ThreeWords: {
            const u32 size = GetWordCount(type) * 4;
            return CopyToRecord(size, size);
        }
        case MsgType::Integer:
        case MsgType::Integer8:
            if (!IsAvailable(maximum))
                return Incomplete;
            *m_record++ = ReadNumber(maximum);
            return Complete;
        case MsgType::Blob:
        case MsgType::Blob9:
            return CopyToRecord(maximum, maximum);
        case MsgType::Count: {
            if (!IsAvailable(2))
                return Incomplete;
            const u32 count = *m_record++ = ReadNumber(2);
            if (count > maximum)
                return Invalid;
            m_listSize = count * MsgFieldElementSize(field);
            m_maxListSize = maximum * MsgFieldElementSize(field);
            return Complete;
        }
        case MsgType::Data:
        case MsgType::Data10:
            return CopyToRecord(m_listSize, m_maxListSize);
        case MsgType::Text: {
            if (!IsAvailable(2))
                return Incomplete;
            const u32 length = ReadNumber(2);
            if (length >= maximum)
                return Invalid;
            char16_t* text = reinterpret_cast<char16_t*>(m_record);
            // In the record, a string always takes up the space of its maximum length.
            const Result result = CopyToRecord(length * 2, maximum * 2);
            if (result == Complete)
                text[length] = 0;
            return result;
        }
        case MsgType::Rows:
        case MsgType::End:
            break;
        }
        return Invalid;
    }

    // Returns true if `size` more bytes have been received. Also stores how many bytes of the message must be
    // available for this (see NeededSize).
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
    Result CopyToRecord(u32 size, u32 maxSize) {
        if (!IsAvailable(size))
            return Incomplete;
        std::memcpy(m_record, m_position, size);
        m_position += size;
        m_record += maxSize / 4;
        return Complete;
    }

    const u8* const m_start;
    const u8* m_position;
    const u8* const m_end;
    u32* m_record;
    u32 m_neededSize = 0;
    u32 m_listSize = 0, m_maxListSize = 0;      // in bytes, for the Data after a Count
};

}  // namespace

// The additional word of `m_record` has space for a message's code even if the protocol has no messages, and
// `maxRecordSize` is therefore 0.
MsgDecoder::MsgDecoder(const MsgProtocol* protocol, u32 maxRecordSize, u32 codeFlag)
    : m_protocol(protocol), m_codeFlag(codeFlag), m_record((maxRecordSize + 3) / 4 + 1) {
    // Reserve enough memory for an incomplete message and a block of the stream. If the buffer had to grow, a copy of
    // secrets could remain in the old memory.
    m_incomplete.reserve(maxRecordSize + MsgDecoderBlockSize);
}

MsgDecoder::~MsgDecoder() {
    explicit_bzero(m_record.data(), m_record.size() * 4);
    explicit_bzero(m_incomplete.data(), m_incomplete.capacity());
}

// Decodes the message at the beginning of `bytes` and passes it to its handler. Returns the message's size, 0 if it is
// incomplete, or nothing if it is invalid or the handler fails.
std::optional<u32> MsgDecoder::DecodeNext(std::span<const u8> bytes, void* user) {
    MessageReader reader(bytes, m_record.data());
    const u32 code = reader.ReadCode(m_codeFlag);
    const MsgRecvEntry* entry = MsgProtocolGetRecvEntry(*m_protocol, code);
    if (!entry) {
        LogPrintf(LOG_ERROR, "Message %u is unknown; closing the connection", code);
        return std::nullopt;
    }
    const auto result = reader.ReadFields(entry->format.Fields());
    if (result == MessageReader::Incomplete) {
        m_neededSize = reader.NeededSize();
        return 0;
    }
    if (result == MessageReader::Invalid) {
        LogPrintf(LOG_ERROR, "Message %u is longer than allowed; closing the connection", code);
        return std::nullopt;
    }
    if (!entry->handler(m_record.data(), user))
        return std::nullopt;
    m_neededSize = 2;                   // the next message's code
    return reader.UsedSize();
}

bool MsgDecoder::Decode(std::span<const u8> bytes, void* user) {
    const bool continuesMessage = !m_incomplete.empty();
    if (continuesMessage) {
        m_incomplete.insert(m_incomplete.end(), bytes.begin(), bytes.end());
        bytes = m_incomplete;           // stays valid until the complete messages are removed below
    }
    size_t usedSize = 0;                // of the messages that are complete
    while (bytes.size() - usedSize >= m_neededSize) {
        const std::optional<u32> messageSize = DecodeNext(bytes.subspan(usedSize), user);
        if (!messageSize)
            return Fail();
        if (*messageSize == 0)
            break;
        usedSize += *messageSize;
    }
    // Keep the rest, which is the beginning of the next message.
    if (continuesMessage)
        m_incomplete.erase(m_incomplete.begin(), m_incomplete.begin() + std::ptrdiff_t(usedSize));
    else
        m_incomplete.assign(bytes.begin() + std::ptrdiff_t(usedSize), bytes.end());
    return true;
}

bool MsgDecoder::Fail() {
    m_neededSize = ~0u;            // ignore all further data
    m_incomplete.clear();
    return false;
}
