#include "Engine/Controls/CtlFrameList.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Controls/CtlView.h"
#include "Game/Client/Lang.h"
#include "Game/Client/MsCliEvent.h"
#include "Game/Const/ConstSkill.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/Game/Skill/GmCtlSkImage.h"
#include "Ui/Store/StoreControls.h"
#include "Ui/Store/StorePages.h"
#include "Ui/UiApi.h"
#include "Ui/UiCtl.h"

// The page about one entry of the catalogue, with the skills that it unlocks.

namespace {

struct Skill {
    u32 id;
    std::optional<std::u16string> name;           // once it has been decoded
};

// A row of the list of skills. Create parameter: one or two skills, as a span.
class CSkillRow : public CStorePage {
public:
    void OnCreate(FrameArg param) override {
        constexpr GrColor eliteColor = 0xFFE6B932;
        for (u32 i = 0; const Skill& skill : param.Ref<const std::span<const Skill>>()) {
            FrameSendMessage(FrameCreate(frame, 0, i++, GmCtlSkImageProc), SK_IMAGE_SET_SKILL, skill.id);
            HFrame name = AddText(i++, nullptr, CTL_TEXT_MIDDLE);
            CtlTextSetLiteral(name, skill.name->c_str());
            UiStyleText(name, UI_FONT_BODY, ConstSkillGet(skill.id).flags & SKILL_ELITE ? eliteColor : UI_COLOR_TEXT);
        }
    }
    void OnMeasure(const FrameMeasureMsg& measure) override { *measure.size = {measure.width, ICON + STORE_GAP / 2}; }
    // The children are an icon and a name for each skill.
    void OnLayoutChildren(const FrameClientSizeMsg& size) override {
        const f32 columnWidth = std::floor(size.width / 2);
        for (u32 i = 0; Child(2 * i); ++i) {
            FrameSetRect(Child(2 * i), {f32(i) * columnWidth, 0}, {ICON, ICON});
            FrameSetRect(Child(2 * i + 1), {f32(i) * columnWidth + ICON + STORE_GAP, 0},
                         {std::max(columnWidth - ICON - STORE_GAP, 0.f), ICON});
        }
    }

private:
    static constexpr f32 ICON = 32;
};

// The title above the skills of a profession. Create parameter: the profession.
class CSkillCaption : public CStorePage {
public:
    void OnCreate(FrameArg param) override {
        constexpr u32 captions[] = {57818, 2041, 2042, 2043, 2044, 2045, 2046, 2047, 2048, 31548, 31549};
        AddLabel(0, captions[param.U32()], UI_FONT_HEADING);
        AddSeparator(1);
    }

private:
    void Arrange(UiPlacer& placer) override {
        placer.AddGap(MARGINS_TOP, STORE_GAP);
        placer.Place(Child(0), UiPlacer::STACK);
        placer.Place(Child(1), UiPlacer::STACK_WIDE);
    }
};

struct SkillCounts { u32 core = 0, campaign = 0; };    // of the entry's campaign, and those that all campaigns share

class CSkillList : public CStorePage {
public:
    void OnCreate(FrameArg) override {
        constexpr u32 textSkills = 353;
        m_list = AddList(CHILD_VIEW);
        UiStyleText(AddText(CHILD_TITLE, TextEncodeId(textSkills)), UI_FONT_HEADING, UI_COLOR_LABEL);
    }
    void OnTextReady(const FrameTextMsg& text) override {
        for (auto& group : m_groups) {
            const auto skill = std::ranges::find(group, text.key, &Skill::id);
            if (skill == group.end())
                continue;
            skill->name = text.text;
            return RebuildList();
        }
    }

    // Finds the skills that the entry unlocks, and counts them. The list is built when their names have been decoded.
    void SetEntry(u32 entry, SkillCounts& counts) {
        static constexpr Pack packs[] = {
            // entry, campaign, last profession, with the core skills
            {STORE_ENTRY_SKILL_PACK, 1, 6, true},
            {STORE_ENTRY_SECOND_SKILL_PACK, 2, 8, true},
            {STORE_ENTRY_THIRD_SKILL_PACK, 3, 10, true},
            {STORE_ENTRY_CORE_SKILLS, 0, 6},
            {STORE_ENTRY_SKILLS, 1, 6},
            {STORE_ENTRY_SECOND_SKILLS, 2, 8},
            {STORE_ENTRY_THIRD_SKILLS, 3, 10},
            {STORE_ENTRY_EXPANSION_SKILLS, 4, 10},
        };
        FrameSendMessage(m_list, CTL_FRAME_LIST_CLEAR);
        m_groups.clear();
        const auto* pack = std::ranges::find(packs, entry, &Pack::entry);
        if (pack == std::end(packs))
            return;
        const std::vector<u32> skillIds = CollectSkills(*pack, counts);
        // Names that are already loaded arrive immediately, so all skills must be listed before the first request.
        for (u32 id : skillIds)
            FrameTextSetKeyed(frame, TextEncodeId(ConstSkillGet(id).name), id);
    }

private:
    enum : u32 { CHILD_VIEW, CHILD_TITLE };
    HFrame m_list = 0;
    std::vector<std::vector<Skill>> m_groups;     // by profession

    struct Pack { u32 entry, campaign, lastProfession; bool hasCore = false; };
    static bool IsInPack(const SkillRecord& skill, const Pack& pack) {
        if (!skill.isInTemplates || skill.flags & SKILL_LIMITED || skill.profession > pack.lastProfession)
            return false;
        return skill.chapter == pack.campaign || (pack.hasCore && !skill.chapter);
    }

    // Adds the pack's skills to m_groups and to the counts, and returns them.
    std::vector<u32> CollectSkills(const Pack& pack, SkillCounts& counts) {
        m_groups.resize(pack.lastProfession + 1);
        std::vector<u32> skillIds;
        for (u32 id = 1; id < SKILL_COUNT; ++id) {
            const SkillRecord& skill = ConstSkillGet(id);
            if (!IsInPack(skill, pack))
                continue;
            if (skill.chapter == pack.campaign)
                ++counts.campaign;
            else
                ++counts.core;
            m_groups[skill.profession].push_back({id});
            skillIds.push_back(id);
        }
        return skillIds;
    }
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_TITLE), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, FontHeight() / 2);
        placer.Place(Child(CHILD_VIEW), FILL);
    }

    // Builds the list when all names are available. Each profession has a caption, followed by its skills in
    // alphabetical order.
    void RebuildList() {
        for (const auto& group : m_groups)
            if (std::ranges::any_of(group, [](const Skill& skill) { return !skill.name; }))
                return;
        FrameSendMessage(m_list, CTL_FRAME_LIST_CLEAR);
        u32 id = 0;
        for (u32 profession = 0; profession < m_groups.size(); ++profession) {
            std::vector<Skill>& group = m_groups[profession];
            std::ranges::sort(group, {}, &Skill::name);
            if (!group.empty())
                CtlFrameListAddItem(m_list, SIZES, id++, UiCtlInstance<CSkillCaption>, profession);
            constexpr size_t skillsPerRow = 2;
            for (size_t i = 0; i < group.size(); i += skillsPerRow) {
                const size_t count = std::min(skillsPerRow, group.size() - i);
                const std::span<const Skill> rowSkills(&group[i], count);         // copied when the row is created
                CtlFrameListAddItem(m_list, 0, id++, UiCtlInstance<CSkillRow>, &rowSkills);
            }
        }
    }
};

u32 GetStatusText(StoreStatus status) {
    switch (status) {
    case StoreStatus::NeedsCampaign: return 78980;
    case StoreStatus::NeedsFirstCampaign: return 57695;
    case StoreStatus::NeedsOther: return 78935;
    default: return 54242;
    }
}

// Returns the text with the name of the campaign that the entry needs, or "a campaign" if any will do.
u32 GetNeededCampaignText(u32 entry) {
    switch (entry) {
    case STORE_ENTRY_SECOND_SKILLS: return 32950;
    case STORE_ENTRY_THIRD_SKILLS: return 51655;
    case STORE_ENTRY_EXPANSION_SKILLS: return 71951;
    default: return 82763;
    }
}

// Returns the page that UiApiOpenUrl has to open for a link in the entry's description, or 0 if there is none. Link 1
// is the same for all entries, and depends on the region. Link 2 of services, heroes and packs leads to a page about
// them. Services also have a link 3.
u32 FindLinkPage(u32 entry, u32 link) {
    constexpr u32 usualStorePage = 48, europeanStorePage = 49, packPage = 50, heroPage = 51;
    constexpr u32 firstPack = 68;
    constexpr struct { u32 link2, link3; } servicePages[] = {{41, 46}, {42, 46}, {43, 45}, {40, 0}, {44, 47}};
    if (link == 1)
        return GcGetRegion() == REGION_EUROPE ? europeanStorePage : usualStorePage;
    if (STORE_SERVICES.Contains(entry) && StoreIsInRange(link, 2, 3)) {
        const auto& pages = servicePages[entry - STORE_SERVICES.first];
        return link == 2 ? pages.link2 : pages.link3;
    }
    if (link != 2 || entry < firstPack)
        return 0;
    return StoreIsInRange(entry, STORE_ENTRY_ONE_HERO, STORE_ENTRY_ALL_HEROES) ? heroPage : packPage;
}

class CDetails : public CStorePage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CDetails::Show>(STORE_DETAILS_SHOW), On<&CDetails::UpdateLanguage>(STORE_MSG_ENTRIES_REFRESHED),
            On<&CDetails::Update>(STORE_MSG_CART_ADDED, STORE_MSG_CART_REMOVED, STORE_MSG_CART_QUANTITY,
                                  UI_MSG_ACCOUNT_CAMPAIGNS, STORE_MSG_TERMS_CHANGED),
        };
    }

    void OnCreate(FrameArg) override {
        enum : u32 { TEXT_ADD = 32948, TEXT_SKILLS = 54218, TEXT_BY_PHONE = 71948 };
        AddLabel(CHILD_NAME, TextIdNone, UI_FONT_BANNER);
        AddImage(CHILD_COVER, {});
        const CtlContent description = {SIZES, CtlTextMlProc};
        FrameCreate(frame, CTL_VIEW_VERTICAL, CHILD_DESCRIPTION, UiViewProc, &description);
        FrameCreate(frame, FRAME_STYLE_HIDDEN, CHILD_SKILLS, UiCtlInstance<CSkillList>);
        FrameCreate(frame, SIZES | CTL_BTN_CHECK, CHILD_SHOW_SKILLS, UiCtlBtnProc, TextEncodeId(TEXT_SKILLS));
        AddButton(CHILD_ADD, TEXT_ADD);
        AddButton(CHILD_PHONE, TEXT_BY_PHONE);
        UiStyleText(AddText(CHILD_STATUS, nullptr), UI_FONT_LABEL, UI_COLOR_WARNING);
        AddMarkup(CHILD_PRICE, nullptr, UI_FONT_LABEL);
    }
    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.Is(CHILD_DESCRIPTION, CTL_TEXT_ML_NOTIFY_CLICK))
            OpenLink(notify.a.U32());
        else if (notify.childId <= CHILD_SHOW_SKILLS && notify.code == CTL_BTN_NOTIFY_CLICK)
            OnButtonClicked(notify.childId);
    }

    void Show(u32 entry) {
        m_entry = entry;
        const StoreItem& item = ConstStoreGetItem(m_entry);
        CtlTextSetText(Child(CHILD_NAME), TextEncodeId(item.name));
        SkillCounts skills;
        UiCall(Child(CHILD_SKILLS), &CSkillList::SetEntry, m_entry, skills);      // also counts the skills
        StoreSetImage(Child(CHILD_COVER), GetCover(item));
        CtlTextMlSetText(CtlViewGetContent(Child(CHILD_DESCRIPTION)), GetDescription(item, skills));
        FrameShow(Child(CHILD_SHOW_SKILLS), HasSkills(item));
        ShowSkills(false);
        Update();
    }
    // Updates everything that depends on the cart and the account.
    void Update() {
        if (m_entry == STORE_NO_ENTRY)
            return;
        const StoreCart& cart = StoreGetCart();
        const StoreStatus status = cart.Status(m_entry);
        const bool canAdd = status == StoreStatus::MayAdd;
        Enable(CHILD_ADD, canAdd);
        Enable(CHILD_PHONE, canAdd);
        FrameShow(Child(CHILD_PHONE), cart.HasPhonePrice(m_entry));
        FrameShow(Child(CHILD_PRICE), canAdd);
        FrameShow(Child(CHILD_STATUS), !canAdd && !cart.Has(m_entry));
        CtlTextMlSetText(Child(CHILD_PRICE), StorePriceText(cart.CataloguePrice(m_entry)));
        const TextArg neededCampaign = {TextEncoded1, TextEncodeId(GetNeededCampaignText(m_entry))};
        CtlTextSetText(Child(CHILD_STATUS), TextEncodeIdArgs(GetStatusText(status), {neededCampaign}));
        FrameInvalidateLayout(frame);
    }
    void UpdateLanguage() {
        if (m_entry == STORE_NO_ENTRY)
            return;
        const u32 variant = StoreGetCart().FindVariant(m_entry);
        if (variant != STORE_NO_ENTRY)
            Show(variant);
    }

private:
    enum : u32 {
        CHILD_ADD, CHILD_PHONE, CHILD_SHOW_SKILLS, CHILD_NAME, CHILD_COVER, CHILD_DESCRIPTION, CHILD_SKILLS,
        CHILD_STATUS, CHILD_PRICE,
    };
    static constexpr f32 BOTTOM_ROW_HEIGHT = 36;
    u32 m_entry = STORE_NO_ENTRY;

    void OpenLink(u32 link) const {
        if (const u32 page = FindLinkPage(m_entry, link))
            UiApiOpenUrl(page);
    }
    void OnButtonClicked(u32 button) {
        StoreClickSound();
        switch (button) {
        case CHILD_SHOW_SKILLS: return ShowSkills(Send(CHILD_SHOW_SKILLS, CTL_BTN_IS_CHECKED));
        case CHILD_PHONE: return StoreGetCart().SetPhoneEntry(m_entry);
        case CHILD_ADD:
            FrameNotifyParent(frame, STORE_NOTIFY_ENTRY_ADDED, m_entry, Child(CHILD_COVER));
            StoreGetCart().Add(m_entry);
        }
    }

    static bool HasSkills(const StoreItem& item) {
        constexpr u32 layoutWithSkills = 3;
        return item.layout == layoutWithSkills;
    }
    // Some entries with skills have a second cover for this page.
    StoreImage GetCover(const StoreItem& item) const {
        const u32 secondCover = item.imageFiles[3];
        if (HasSkills(item) && secondCover)
            return {secondCover, {128, 128}};
        return StoreGetCover(m_entry, 256);
    }
    // Descriptions can refer to the entry's images, and say how many skills it has. Argument 3 is the third image or,
    // if the entry has skills, their total number. The third image is then argument 6.
    static const char16_t* GetDescription(const StoreItem& item, const SkillCounts& skills) {
        const auto& images = item.imageFiles;
        const u32 thirdNumber = HasSkills(item) ? skills.core + skills.campaign : images[2];
        return TextEncodeIdArgs(item.description, {{TextNum1, images[0]},
                                                   {TextNum2, images[1]},
                                                   {TextNum3, thirdNumber},
                                                   {TextNum4, skills.core},
                                                   {TextNum5, skills.campaign},
                                                   {TextNum6, images[2]},
                                                   {TextEncoded1, TextEncodeId(item.shortName)}});
    }

    void ShowSkills(bool show) {
        Send(CHILD_SHOW_SKILLS, CTL_BTN_SET_CHECKED, show);
        FrameShow(Child(CHILD_SKILLS), show);
        FrameShow(Child(CHILD_DESCRIPTION), !show);
        FrameInvalidateLayout(frame);
    }
    // The cover is on the left of the description or the skills. The buttons and the price are in a row at the bottom.
    void Arrange(UiPlacer& placer) override {
        placer.Place(Child(CHILD_NAME), UiPlacer::STACK);
        placer.AddGap(MARGINS_TOP, 2 * STORE_GAP);
        ArrangeBottomRow(placer);
        placer.AddGap(MARGINS_BOTTOM, BOTTOM_ROW_HEIGHT + STORE_GAP);
        placer.Place(Child(CHILD_COVER), MARGINS_LEFT | MARGINS_TOP | MARGINS_TAKE_WIDTH);
        placer.AddGap(MARGINS_LEFT, 3 * STORE_GAP);
        for (u32 id : {CHILD_DESCRIPTION, CHILD_SKILLS})
            placer.Place(Child(id), FILL);
    }
    void ArrangeBottomRow(const UiPlacer& page) {
        constexpr f32 buttonWidth = 140;
        constexpr MarginsSize buttonSize = {MARGINS_WIDTH_MIN | MARGINS_HEIGHT_EXACT, buttonWidth, BOTTOM_ROW_HEIGHT};
        // Coordinates start at the bottom left, so this is the row at the bottom.
        UiPlacer row({page.remaining.right, BOTTOM_ROW_HEIGHT}, page.isMeasuring);
        row.Place(Child(CHILD_SHOW_SKILLS), UiPlacer::ROW);
        PlaceOnRight(row, CHILD_ADD, buttonSize);
        PlaceOnRight(row, CHILD_PHONE, buttonSize);
        PlaceOnRight(row, CHILD_PRICE, {});
        PlaceOnRight(row, CHILD_STATUS, {});
    }
    void PlaceOnRight(UiPlacer& row, u32 id, const MarginsSize& size) {
        const FrameSize placedSize = row.Place(Child(id), MARGINS_RIGHT | MARGINS_CENTRE | MARGINS_TAKE_WIDTH, size);
        const bool isHidden = placedSize.width == 0;
        if (!isHidden)
            row.AddGap(MARGINS_RIGHT, 2 * STORE_GAP);
    }
};

}  // namespace

intptr_t StoreDetailsProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CDetails>(msg, a, b); }
