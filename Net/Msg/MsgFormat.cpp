#include "Net/Msg/MsgFormat.h"

static constexpr u32 MAX_ROWS = 128;

static bool IsData(MsgType type) {
    return type == MsgType::Data || type == MsgType::Data10;
}

// Returns the maximum size of a string or list in bytes.
static u32 GetMaxListSize(u32 field) {
    return u32(std::min<u64>(u64(MsgFieldMaximum(field)) * MsgFieldElementSize(field), ~0u));
}

// Returns the size of a field in the record, except for Data and Rows. Ends the program if the field is invalid.
static u32 GetFieldSize(u32 field, u32 maxFieldSize) {
    const u32 maximum = MsgFieldMaximum(field);
    const u32 maxListSize = GetMaxListSize(field);
    switch (MsgFieldType(field)) {
    case MsgType::Word:
    case MsgType::OneWord:
        return 4;
    case MsgType::TwoWords:
        return 8;
    case MsgType::ThreeWords:
        return 12;
    case MsgType::Integer:
    case MsgType::Integer8:
        ASSERT(maximum >= 1 && maximum <= 4 && maximum <= maxFieldSize);
        return 4;
    case MsgType::Blob:
    case MsgType::Blob9:
        ASSERT(maximum >= 1 && maximum <= maxFieldSize);
        return maximum;
    case MsgType::Text:
        ASSERT(maximum >= 2 && maximum % 2 == 0 && maxListSize <= maxFieldSize && MsgFieldElementSize(field) == 2);
        return maxListSize;
    case MsgType::Count:
        ASSERT(maxListSize >= 1 && maxListSize <= maxFieldSize);
        return 4;
    default:
        FATAL("A message has a field of an unknown type");
    }
}

u32 MsgFormatRecordSize(const MsgFormat& format, u32 maxFieldSize) {
    ASSERT(format.words && format.count >= 1);
    u32 sizeWithoutRows = 4;            // the message's code
    u32 rowSize = 0, maxRows = 0;
    u32 listSize = 0;                   // of the Data that must follow a Count
    for (u32 field : format.Fields()) {
        const MsgType type = MsgFieldType(field);
        ASSERT(IsData(type) == (listSize != 0));
        if (type == MsgType::Rows) {
            ASSERT(!maxRows && MsgFieldMaximum(field) >= 1 && MsgFieldMaximum(field) <= MAX_ROWS);
            maxRows = MsgFieldMaximum(field);
            sizeWithoutRows += 4;       // the number of rows
            continue;
        }
        const u32 fieldSize = IsData(type) ? listSize : GetFieldSize(field, maxFieldSize);
        ASSERT(fieldSize % 4 == 0);
        listSize = type == MsgType::Count ? GetMaxListSize(field) : 0;
        // All fields after Rows belong to the rows.
        if (maxRows)
            rowSize += fieldSize;
        else
            sizeWithoutRows += fieldSize;
    }
    ASSERT(!listSize);
    if (!maxRows)
        return sizeWithoutRows;
    ASSERT(rowSize);
    const u32 rowCount = maxRows + 1;   // by definition, a record has an additional row, which stays unused
    return sizeWithoutRows + rowSize * rowCount;
}
