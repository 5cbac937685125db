/*
 * Implements one row of the PvP list: an image, a name and a description for an item, an upgrade,
 * the worn item or "no upgrade". A row keeps only its create record and takes its id from the
 * frame; unlocks, equipment and attributes are read again whenever it is refreshed or asked for
 * its sort key. The list therefore has to send a refresh after such a change, and sort again
 * afterwards. Locked upgrades disable their row, which is how the list knows that they can't be
 * selected.
 */
#include "Ui/Game/Item/PvpItemListEntry.h"

#include "Game/Client/AcctCli.h"
#include "Game/Client/ChCliAttrib.h"
#include "Game/Client/MsCli.h"
#include "Game/Const/ConstItemPvp.h"
#include "Ui/Controls/UiRowList.h"
#include "Ui/Game/Item/GmCtlItemImage.h"
#include "Ui/Game/Item/GmItem.h"
#include "Ui/Game/Item/ItemUi.h"
#include "Ui/Game/Item/PvpItemCreate.h"

// The campaign is a bit number: a mask of 5 allows campaigns 0 and 2, but not 1. It must be
// smaller than the width of the mask, since a larger shift is undefined.
bool PvpCampaignIsAllowed(u32 campaign) { return MsCliGetPvpCampaignMask() >> campaign & 1; }

bool PvpItemIntIsLocked(u32 upgrade) {
    ASSERT(upgrade < PVP_UPGRADES);
    return !AcctCliGetUnlockedUpgrades().Get(upgrade);
}

namespace {

class CEntry : public CUiPage {
public:
    static constexpr UiBase BASE = {UiCtlRowProc};
    static constexpr auto Messages() {
        return UiMessages{
            On<&CEntry::GetOrder>(PVP_ENTRY_GET_ORDER), On<&CEntry::Refresh>(PVP_ENTRY_REFRESH),
        };
    }

    void OnCreate(FrameArg param) override {
        // Has to be copied before Refresh() below, which reads it. The caller's record isn't kept.
        m_record = param.Ref<PvpEntryRecord>();
        const ItemImageCreateRecord image = {ITEM_IMAGE_BARE | ITEM_IMAGE_NO_TIP};
        UiIgnoreMouse(FrameCreate(frame, 0, CHILD_IMAGE, GmCtlItemImageProc, &image));
        AddText(CHILD_NAME, nullptr);
        AddText(CHILD_DESCRIPTION, nullptr);
        Refresh();
    }
    void OnMouseDown(const FrameMouseMsg& press) override {
        if (press.button == EvtButtonLeft)
            ItemPlaySound(ITEM_SOUND_CHOOSE);
    }

    // Returns a sort key whose upper 32 bits are 1 for entries that come last.
    intptr_t GetOrder() {
        // Items are ordered by id, which puts the worn item with id 0 at the top. Upgrades have a
        // sort key of their own in the table.
        const u32 position = m_record.isUpgrade ? ConstItemPvpGetMod(Id()).sortKey : Id();
        // Item 25 in the last group gets 4294967296 + 25 and so follows item 900 of the first
        // group, whose key is just 900. The cast has to come before the shift, because an int
        // can't be shifted by 32 bits.
        return intptr_t(ComesLast()) << 32 | position;
    }
    // Shows the item or upgrade. Without an id, the entry shows the worn item, or that there is no upgrade.
    void Refresh() {
        const auto [image, texts] = GetContent();
        CtlTextSetText(Child(CHILD_NAME), texts.name);
        CtlTextSetText(Child(CHILD_DESCRIPTION), texts.description);
        FrameShow(Child(CHILD_DESCRIPTION), texts.description);

        // The flags are built from scratch each time, so the lock disappears once the upgrade is
        // unlocked.
        u32 imageFlags = ITEM_IMAGE_BARE | ITEM_IMAGE_NO_TIP;
        if (IsLocked())
            imageFlags |= ITEM_IMAGE_LOCKED;
        Send(CHILD_IMAGE, ITEM_IMAGE_SET, &image);
        Send(CHILD_IMAGE, ITEM_IMAGE_SET_FLAGS, imageFlags);
        UiStyleText(Child(CHILD_NAME), UI_FONT_BODY, GetNameColor());
        UiStyleText(Child(CHILD_DESCRIPTION), UI_FONT_BODY, GetDescriptionColor());
        // The list checks this state before it selects a row.
        FrameEnable(frame, !IsLocked());
    }

private:
    // Starts after the id that the row control uses for its own text, so that the ids don't clash.
    enum : u32 { CHILD_IMAGE = UI_ROW_TEXT + 1, CHILD_NAME, CHILD_DESCRIPTION };

    u32 Id() const { return FrameGetChildId(frame); }

    // Locked upgrades come last. So do items, unless they have a requirement that the agent meets.
    bool ComesLast() const {
        if (m_record.isUpgrade)
            return IsLocked();
        u32 attribute, rank;
        // Asked separately because IsRequirementMet() also returns true for items without a
        // requirement, and those belong in the last group. The worn item is never in that group.
        const bool hasRequirement = Id() && ItCliGetPvpItemRequirement(Id(), &attribute, &rank);
        return Id() && !(hasRequirement && IsRequirementMet());
    }
    GrColor GetNameColor() const {
        constexpr GrColor lightGrey = 0xFFB4B4B4;
        return IsLocked() ? lightGrey : UI_COLOR_LABEL;
    }
    GrColor GetDescriptionColor() const {
        constexpr GrColor lightGrey = 0xFFACACAC;
        if (IsLocked())
            return UI_COLOR_GREY;
        return IsRequirementMet() ? UI_COLOR_TEXT : lightGrey;
    }

    // Returns the worn item, which the entry with id 0 shows. Returns 0 in a list of upgrades.
    u32 GetWornItem() const {
        // Looked up on each call, so a refresh after the player changes equipment shows the new
        // item.
        return m_record.isUpgrade ? 0 : ItCliGetEquippedItem(GmItemGetAgentItems(m_record.agent), m_record.slot);
    }

    // The image and labels of the entry.
    struct Content { ItemImageSetRecord image; ItemTexts texts; };
    Content GetContent() const {
        constexpr u32 textNone = 410;
        if (Id() && m_record.isUpgrade) {
            const UpgradeTexts upgrade = AcctCliDescribeUpgrade(Id(), 0);
            return {{.item = Id(), .source = ITEM_IMAGE_OF_PVP_UPGRADE}, {upgrade.name, upgrade.description}};
        }
        if (Id())
            return {{.item = Id(), .source = ITEM_IMAGE_OF_PVP_ITEM}, ItCliGetPvpItemName(Id(), 0)};
        if (const u32 wornItem = GetWornItem())
            return {{.item = wornItem, .source = ITEM_IMAGE_OF_ITEM}, ItCliGetItemNameEx(wornItem, 0)};
        // Nothing is worn, or this is the "no upgrade" entry. Only the name is set, so Refresh()
        // hides the description.
        return {{.item = 0, .source = ITEM_IMAGE_OF_ITEM}, {TextEncodeId(textNone)}};
    }

    // The entry for "no upgrade" has id 0 and is never locked.
    bool IsLocked() const { return m_record.isUpgrade && Id() && PvpItemIntIsLocked(Id()); }
    // Returns true if the agent has the attribute rank that the item requires.
    bool IsRequirementMet() const {
        u32 attribute, rank;
        // Upgrades, items without a requirement and a required rank of 0 all count as met.
        if (m_record.isUpgrade || !ItCliGetPvpItemRequirement(Id(), &attribute, &rank) || !rank)
            return true;
        if (!CharCliAttribHasAgent(m_record.agent))
            return false;
        u32 cursor = 0;
        // If rank 9 is required, an effective rank of 12 is enough. An attribute that isn't in the
        // agent's list counts as not met.
        while (const AttributeEntry* entry = CharCliAttribNextListed(m_record.agent, cursor)) {
            if (entry->attribute == attribute)
                return entry->effectiveRank >= s32(rank);
        }
        return false;
    }

    void Arrange(UiPlacer& placer) override {
        // Upgrades get an image of half the size, which makes their rows lower.
        const f32 lineHeight = FontHeight(), scale = m_record.isUpgrade ? 0.5f : 1;
        placer.AddGap(MARGINS_TOP | MARGINS_BOTTOM | MARGINS_LEFT, lineHeight / 4);
        ItemArrangeImageRow(placer, Child(CHILD_IMAGE), {ITEM_CELL_SIZE.width * scale, ITEM_CELL_SIZE.height * scale},
                            Child(CHILD_NAME), Child(CHILD_DESCRIPTION), lineHeight / 2);
    }

    PvpEntryRecord m_record = {};
};

}  // namespace

intptr_t PvpItemEntryProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CEntry>(msg, a, b); }
