/*
 * Keeps one entry per character slot and mirrors the entries in a card control, which does the
 * layout and tracks the selection. An entry and its card share the same index, so adding and
 * clearing must always change both. While the frame is visible, each render draws the models of
 * the cards in view into a small pool of portraits and hands the resulting materials to the cards.
 * Picks travel the other way: the control reports an index, and the parent gets the name at that
 * index.
 */
#include "Base/rtl/File.h"
#include "Base/rtl/Str.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Controls/UiCardSelect.h"
#include "Ui/Pregame/UiChModel.h"
#include "Ui/Pregame/UiChSelect.h"
#include "Ui/Pregame/UiChSummary.h"
#include "Ui/Pregame/UiPortrait.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiArt.h"
#include "Ui/UiPage.h"

namespace {

u32 GetRegionImage(const GcCharacterRecord& character) {
    constexpr u32 defaultRegion = 7;
    const auto summary = UiChSummaryDecode(character);
    // The map is checked before the lookup, as a decoded summary can hold a number outside the
    // mission table. A summary that can't be decoded leads to the default region too.
    const u32 region = summary && summary->map < MAP_COUNT ? ConstMissionGet(summary->map).region : defaultRegion;
    // A region beyond the image table falls back to the default. That index isn't checked itself,
    // so the table needs at least 8 images.
    return UI_FILES_REGION[region < std::size(UI_FILES_REGION) ? region : defaultRegion];
}

class CSelector : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CSelector::Add>(UI_SELECTOR_ADD), On<&CSelector::Clear>(UI_SELECTOR_CLEAR),
            On<&CSelector::Select>(UI_SELECTOR_SELECT), On<&CSelector::GetSlot>(UI_SELECTOR_GET_SLOT),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr UiCardLayout layout = {.cardWidth = 0.4f, .cardHeight = 0.4f, .endDepth = 0, .middleDepth = 1,
                                         .captionDivisor = 1, .slots = CARDS_IN_VIEW};
        FrameCreate(frame, FRAME_STYLE_FILL, CHILD_CARDS, UiCardSelectProc, &layout);
        for (u32 i = 0; i < CARDS_IN_VIEW; ++i)
            m_portraits.emplace_back(128, 128);
        RegisterMessages({FRAME_MSG_DRAW});
    }
    void OnShow(bool shown) override {
        if (shown)
            Send(CHILD_CARDS, UI_CARDS_REVEAL);
    }

    // Draws a band behind the cards. The image only contains the left end of the band.
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (!UiIsBuilding(content, 0))
            return;
        constexpr f32 height = 256, endTexels = 502;
        // On narrow content the ends shrink so that they never overlap. A width of 1200 gives ends
        // of 502 and a middle from 502 to 698; a width of 800 gives two ends of 400 and an empty
        // middle.
        const f32 endWidth = std::min(endTexels, content.width / 2), right = content.width - endWidth;
        const struct { f32 left, right, firstTexel, texelCount; } parts[] = {
            {.left = 0, .right = endWidth, .firstTexel = 0, .texelCount = endWidth},
            // The middle is the last column of the left end, stretched.
            {.left = endWidth, .right = right, .firstTexel = endWidth, .texelCount = 0},
            // The right end is the left one, mirrored.
            {.left = right, .right = content.width, .firstTexel = endWidth, .texelCount = -endWidth},
        };
        for (const auto& part : parts)
            FrameAddTextureQuad(frame, {part.left, content.height - height, part.right, content.height},
                                FileIdToName(UI_FILE_SELECTOR_BAND), {512, 256}, {part.firstTexel, 0},
                                {part.texelCount, height}, UI_ART_BLEND, UI_ART_TEXTURE, 0);
    }

    // Draws the portraits of the characters that are in view.
    void OnRender(f32) override {
        if (!FrameIsVisible(frame))
            return;
        for (u32 i = 0; i < m_entries.size(); ++i) {
            const Entry& entry = m_entries[i];
            // Cards out of view must be skipped, not just to save time: they would draw over the
            // portrait of a visible card with the same remainder. Cards 5 to 12, for example, use
            // portraits 5, 6, 7, 0, 1, 2, 3, 4. Slots without a model keep the empty card's
            // material.
            if (!entry.model || !Send(CHILD_CARDS, UI_CARDS_IS_IN_VIEW, i))
                continue;
            // The cards in view are neighbours, so no two of them share a portrait.
            UiPortrait& portrait = m_portraits[i % CARDS_IN_VIEW];
            const UiPortrait::Camera camera = GetCamera(*entry.model);
            HGrMaterial material = portrait.Draw(entry.model->Rendered(), camera, entry.backdrop.get());
            if (material)
                Send(CHILD_CARDS, UI_CARDS_SET_MATERIAL, i, material);
        }
    }

    void OnChildNotify(const FrameNotify& notify) override {
        if (notify.code != UI_CARDS_NOTIFY_PICKED)
            return;
        // A copy, so that the name survives if the parent clears the entries while it handles the
        // notification.
        const std::u16string name = m_entries[notify.a.U32()].name;
        FrameNotifyParent(frame, UI_SELECTOR_NOTIFY_PICKED, name.c_str(), notify.b);
    }

    void Add(const UiChSlot& slot) {
        const auto& [character, model] = slot;
        m_entries.push_back({character.name, model, model ? UiPortrait::CreateBackdrop(GetRegionImage(character))
                                                          : nullptr});
        const UiCard card = {m_empty.get()};
        Send(CHILD_CARDS, UI_CARDS_ADD, &card);
    }
    void Clear() {
        m_entries.clear();
        Send(CHILD_CARDS, UI_CARDS_CLEAR);
    }
    void Select(const char16_t* name) {
        // Nothing is sent if the name is selected already. This includes an empty name while a
        // free slot is selected, which leaves that slot selected.
        if (const intptr_t selected = GetSlot(); selected >= 0 && m_entries[selected].name == name)
            return;
        const auto found = std::ranges::find(m_entries, name, &Entry::name);
        // Free slots have empty names, so the search alone would find the first of them. With the
        // entries "A", "B" and "", the name "B" gives 1, while an empty or unknown name gives -1,
        // which deselects.
        Send(CHILD_CARDS, UI_CARDS_SELECT, !*name || found == m_entries.end() ? -1 : found - m_entries.begin());
    }
    intptr_t GetSlot(FrameArg = {}, FrameArg b = {}) { return Send(CHILD_CARDS, UI_CARDS_GET_SELECTED, {}, b); }

private:
    // The number of cards in view is also the size of the portrait pool. OnRender relies on both
    // being equal.
    static constexpr u32 CHILD_CARDS = 0, CARDS_IN_VIEW = 8;
    struct Entry {
        std::u16string name;
        std::shared_ptr<UiChModel> model;
        HandlePtr<HGrModel> backdrop;
    };
    std::vector<Entry> m_entries;
    std::vector<UiPortrait> m_portraits;          // shared, but never by cards that are visible at the same time
    const HandlePtr<HGrMaterial> m_empty = UiCardLoadMaterial(UI_FILE_CARD_EMPTY);

    // The camera is in front of the character's head, a little below it, and looks at it.
    static UiPortrait::Camera GetCamera(const UiChModel& model) {
        // Z grows downwards, so the positive offset puts the eye below the head. For the default
        // head, the eye is at about {0, 77.08, -32.27}.
        constexpr Vec3 defaultHead = {0, 0, -60}, cameraOffset = {0, 77.07708f, 27.727728f};
        constexpr f32 fieldOfView = 0.21055f;
        const std::optional<UiChModel::Location> location = model.FindLocation(MODEL_AT_HEAD);
        const Vec3 head = location ? location->position : defaultHead;
        return {.eye = head + cameraOffset, .target = head, .fieldOfView = fieldOfView};
    }
};

}  // namespace

intptr_t UiChSelectorProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CSelector>(msg, a, b); }
