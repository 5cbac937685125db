#pragma once
#include "Game/Client/CharSummary.h"
#include "Ui/Pregame/UiChSelect.h"

#include <optional>
#include <string>

// The figures of the account's characters, slot by slot. One whose outfit is still being fetched wears another
// meanwhile.
class UiChCast {
public:
    bool Add(const UiChSlot& slot);               // true: it waits for its outfit
    bool DressWaiting();                          // true: somebody still waits
    s32  Reserve(s32 slot);                       // for a new figure: that slot if it is free, else the first free one
    void Empty(s32 slot);
    void Clear() { m_members.clear(); }

    s32  Count() const { return s32(m_members.size()); }
    s32  Find(std::u16string_view name) const;    // -1: nobody
    std::shared_ptr<UiChModel> Model(s32 slot) const;             // null for an empty slot, or none

private:
    struct Member {
        std::u16string name;
        std::shared_ptr<UiChModel> model;
        std::optional<CharSummary> waiting;
    };
    std::vector<Member> m_members;
};
