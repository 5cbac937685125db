#include "Net/Msg/MsgFormat.h"

static constexpr u32 MAX_ROWS = 128;

u32 MsgFormatRecordSize(const MsgFormat& format, u32 areaLimit) {
    ASSERT(format.words && format.count >= 1);
    u32 size = 4, rowSize = 0, rows = 0;
    u32 countedArea = 0;                // of the count whose data has to follow
    for (u32 field : format.Fields()) {
        const MsgType type = MsgFieldType(field);
        const u32 maximum = MsgFieldMaximum(field);
        const u32 area = u32(std::min<u64>(u64(maximum) * MsgFieldElement(field), ~0u));
        const bool isData = type == MsgType::Data || type == MsgType::Data10;
        ASSERT(isData == (countedArea != 0));

        u32 bytes = 4;
        switch (type) {
        case MsgType::Word:
        case MsgType::OneWord:
            break;
        case MsgType::TwoWords:
            bytes = 8;
            break;
        case MsgType::ThreeWords:
            bytes = 12;
            break;
        case MsgType::Integer:
        case MsgType::Integer8:
            ASSERT(maximum >= 1 && maximum <= 4 && maximum <= areaLimit);
            break;
        case MsgType::Blob:
        case MsgType::Blob9:
            ASSERT(maximum >= 1 && maximum <= areaLimit);
            bytes = maximum;
            break;
        case MsgType::Data:
        case MsgType::Data10:
            bytes = std::exchange(countedArea, 0);
            break;
        case MsgType::Text:
            ASSERT(maximum >= 2 && maximum % 2 == 0 && area <= areaLimit && MsgFieldElement(field) == 2);
            bytes = area;
            break;
        case MsgType::Count:
            ASSERT(area >= 1 && area <= areaLimit);
            countedArea = area;
            break;
        case MsgType::Rows:
            ASSERT(!rows && maximum >= 1 && maximum <= MAX_ROWS);
            rows = maximum;
            size += 4;
            continue;
        default:
            FATAL("A message has a field of an unknown type");
        }
        ASSERT(bytes % 4 == 0);
        (rows ? rowSize : size) += bytes;
    }
    ASSERT(!countedArea && !rows == !rowSize);
    return rows ? size + rowSize * (rows + 1) : size;
}
