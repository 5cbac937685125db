#pragma once
#include "Engine/Text/Text.h"

#include <initializer_list>

// A constant table whose data file contains only some of the rows. The others have the type's default values. Using an
// invalid index is a bug.
template <typename T, u32 Rows>
class ConstTable {
public:
    struct Row {
        u32 index;
        T   record;
    };
    ConstTable(std::initializer_list<Row> rows) {
        for (const Row& row : rows) {
            ASSERT(row.index < Rows);
            m_records[row.index] = row.record;
        }
    }
    const T& operator[](u32 index) const {
        ASSERT(index < Rows);
        return m_records[index];
    }

private:
    T m_records[Rows] = {};
};

struct ConstTextId { u32 text = TextIdNone; };      // for tables of strings
