#include "Ui/Pregame/UiChCast.h"
#include "Base/Patcher/DnRequest.h"
#include "Base/rtl/Log.h"
#include "Base/rtl/Str.h"
#include "Game/Const/ConstChar.h"
#include "Ui/Pregame/CrLook.h"
#include "Ui/Pregame/UiChModel.h"
#include "Ui/Pregame/UiChSummary.h"
#include "Ui/UiPage.h"

#include <algorithm>

namespace {

// Returns true if the character displays this item. The helm and the head costume can be hidden.
bool IsItemShown(const CharSummary& summary, u32 piece) {
    constexpr u32 helm = 17, headCostume = 19;
    const u32 type = CompositeGetType(piece);
    return CompositeIsItem(piece) && (summary.stateBit || (type != helm && type != headCostume));
}

// Puts on the character's items. If any of their files are missing, returns false instead.
bool Dress(UiChModel& model, const CharSummary& summary, bool requestsFiles) {
    std::vector<u32> pieces, files;
    for (const CharSummary::Item& item : summary.items)
        if (IsItemShown(summary, item.id))
            pieces.push_back(item.id);
    CompositeAddToManifest(pieces, files);
    if (requestsFiles && !files.empty())
        DnRequestFiles(u32(files.size()), files.data(), DN_HIGH);
    if (!std::ranges::all_of(files, UiIsFileAvailable))
        return false;
    model.ClearItems();
    for (const CharSummary::Item& item : summary.items)
        if (IsItemShown(summary, item.id))
            model.SetItem(item.id, item.color, item.dye);
    return true;
}

// Returns an empty summary if the data is invalid.
CharSummary DecodeSummary(const GcCharacterRecord& character) {
    const auto summary = UiChSummaryDecode(character);
    if (!summary)
        LogPrintf(LOG_ERROR,
                  "Character summary invalid for '%s'.  Please log in with this character to correct the problem.",
                  StrToUtf8(character.name).c_str());
    return summary.value_or(CharSummary());
}

// Puts on the clothes of the character's campaign or, if that is unknown, of the one that introduced the profession.
void WearDefaultItems(UiChModel& model, const CharSummary& summary) {
    u32 campaign = summary.campaign;
    const u32 profession = UiChSummaryGetProfession(summary);
    if (!campaign && profession < PROFESSION_COUNT)
        campaign = ConstCharGetProfessionChapter(profession);
    model.SetDefaultItems(campaign, 0);
}

}  // namespace

// Adds a character. Returns true if it has to wear default clothes until the files of its own have been downloaded.
bool UiChCast::Add(const UiChSlot& slot) {
    Member& member = m_members.emplace_back(slot.character.name, slot.model);
    if (!slot.model)
        return false;                             // the slot is empty
    const CharSummary summary = DecodeSummary(slot.character);
    const bool isCampaignValid = CharCliUnpackAppearance(CHAR_CAMPAIGN, summary.appearance) < CR_CAMPAIGN_COUNT;
    slot.model->SetAppearance(isCampaignValid ? summary.appearance : 0);
    constexpr bool requestsFiles = true;
    if (Dress(*slot.model, summary, requestsFiles))
        return false;
    WearDefaultItems(*slot.model, summary);
    member.missingOutfit = summary;               // UpdateMissingOutfits puts it on
    return true;
}

bool UiChCast::UpdateMissingOutfits() {
    for (Member& member : m_members)
        if (member.missingOutfit && Dress(*member.model, *member.missingOutfit, false))
            member.missingOutfit.reset();
    return std::ranges::any_of(m_members, [](const Member& member) { return member.missingOutfit.has_value(); });
}

// Returns the slot for a new character: the requested one, or the first free one.
s32 UiChCast::Reserve(s32 slot) {
    if (Model(slot)) {
        slot = 0;
        while (Model(slot))
            ++slot;
    }
    m_members.resize(size_t(std::max(Count(), slot + 1)));
    m_members[slot].model = std::make_shared<UiChModel>();
    return slot;
}

void UiChCast::Empty(s32 slot) {
    if (Model(slot))
        m_members[slot] = {};
}

s32 UiChCast::Find(std::u16string_view name) const {
    const auto found = std::ranges::find(m_members, name, &Member::name);
    return name.empty() || found == m_members.end() ? -1 : s32(found - m_members.begin());
}

std::shared_ptr<UiChModel> UiChCast::Model(s32 slot) const {
    return slot >= 0 && slot < Count() ? m_members[slot].model : nullptr;
}
