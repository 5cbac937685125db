#include "Net/Msg/MsgFormat.h"

static constexpr u32 MAX_ROWS = 128;

u32 MsgFormatRecordSize(const MsgFormat& format, u32 maxFieldSize) {
    ASSERT(format.words && format.count >= 1);
    u32 sizeWithoutRows = 4, rowSize = 0, maxRows = 0;
    u32 listSize = 0;                   // of the Data that must follow a Count
    for (u32 field : format.Fields()) {
        const MsgType type = MsgFieldType(field);
        const u32 maximum = MsgFieldMaximum(field);
        const u32 maxSize = u32(std::min<u64>(u64(maximum) * MsgFieldElementSize(field), ~0u));
        const bool isData = type == MsgType::Data || type == MsgType::Data10;
        ASSERT(isData == (listSize != 0));

        u32 fieldSize = 4;
        switch (type) {
        case MsgType::Word:
        case MsgType::OneWord:
            break;
        case MsgType::TwoWords:
            fieldSize = 8;
            break;
        case MsgType::ThreeWords:
            fieldSize = 12;
            break;
        case MsgType::Integer:
        case MsgType::Integer8:
            ASSERT(maximum >= 1 && maximum <= 4 && maximum <= maxFieldSize);
            break;
        case MsgType::Blob:
        case MsgType::Blob9:
            ASSERT(maximum >= 1 && maximum <= maxFieldSize);
            fieldSize = maximum;
            break;
        case MsgType::Data:
        case MsgType::Data10:
            fieldSize = listSize;
            listSize = 0;
            break;
        case MsgType::Text:
            ASSERT(maximum >= 2 && maximum % 2 == 0 && maxSize <= maxFieldSize && MsgFieldElementSize(field) == 2);
            fieldSize = maxSize;
            break;
        case MsgType::Count:
            ASSERT(maxSize >= 1 && maxSize <= maxFieldSize);
            listSize = maxSize;
            break;
        case MsgType::Rows:
            ASSERT(!maxRows && maximum >= 1 && maximum <= MAX_ROWS);
            maxRows = maximum;
            sizeWithoutRows += 4;
            continue;
        default:
            FATAL("A message has a field of an unknown type");
        }
        ASSERT(fieldSize % 4 == 0);
        (maxRows ? rowSize : sizeWithoutRows) += fieldSize;
    }
    ASSERT(!listSize && !maxRows == !rowSize);
    return maxRows ? sizeWithoutRows + rowSize * (maxRows + 1) : sizeWithoutRows;
}
