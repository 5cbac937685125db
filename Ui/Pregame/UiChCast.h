#pragma once
#include "Game/Client/CharSummary.h"
#include "Ui/Pregame/UiChSelect.h"

#include <optional>
#include <string>

// The models of the account's characters, by slot. A character whose outfit isn't loaded yet wears a default outfit in
// the meantime.
class UiChCast {
public:
    bool Add(const UiChSlot& slot);               // returns whether its outfit is still missing
    bool UpdateMissingOutfits();                  // returns whether any outfit is still missing
    // Creates a model for a new character in that slot, or in the first free one if it is taken. Returns the slot.
    s32  Reserve(s32 slot);
    void Empty(s32 slot);                         // removes its model
    void Clear() { m_members.clear(); }

    s32  Count() const { return s32(m_members.size()); }
    s32  Find(std::u16string_view name) const;    // -1: none
    std::shared_ptr<UiChModel> Model(s32 slot) const;             // null if the slot is empty or doesn't exist

private:
    struct Member {
        std::u16string name;
        std::shared_ptr<UiChModel> model;
        std::optional<CharSummary> missingOutfit;    // until its files are loaded
    };
    std::vector<Member> m_members;
};
