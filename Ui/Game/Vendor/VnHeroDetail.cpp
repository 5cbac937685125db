/*
 * Shows the hero selected at a vendor as a model with name, profession and description, and draws
 * small icons in place of usual buttons. The pane creates its four children once and hides them;
 * VN_HERO_DETAIL_SET fills them and shows them, or hides them again if the hero or profession is
 * out of range. The icon procedure keeps no state: each time it draws, it works out the cell from
 * its own flags and the highlight of the button.
 */
#include "Ui/Game/Vendor/VnHeroDetail.h"

#include "Base/rtl/File.h"
#include "Engine/Controls/CtlView.h"
#include "Engine/Model/CpsApi.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstHero.h"
#include "Ui/Controls/UiCtlLabels.h"
#include "Ui/Game/Item/GmDoll.h"
#include "Ui/Game/Item/ItemUi.h"

namespace {

class CHeroDetail : public CUiPage {
public:
    static constexpr auto Messages() {
        return UiMessages{
            On<&CHeroDetail::Clear>(VN_HERO_DETAIL_CLEAR), On<&CHeroDetail::SetHero>(VN_HERO_DETAIL_SET),
        };
    }

    void OnCreate(FrameArg) override {
        constexpr DollMouse mouse = {true, true, DOLL_VIEW_FACE};
        constexpr u32 centred = SIZES | CTL_TEXT_CENTRE | CTL_TEXT_MIDDLE;
        const CtlContent text = {0, CtlTextProc};
        FrameSendMessage(FrameCreate(frame, DOLL_SAME_HEIGHT, CHILD_DOLL, GmDollProc), DOLL_SET_MOUSE, &mouse);
        FrameCreate(frame, centred, CHILD_NAME, UiCtlHeadingProc);
        FrameSetFont(AddText(CHILD_PROFESSION, nullptr, centred), UI_FONT_LABEL);
        FrameCreate(frame, CTL_VIEW_VERTICAL, CHILD_DESCRIPTION, UiViewProc, &text);
        // No hero is selected yet, so the children stay hidden until SetHero is called.
        Clear();
    }
    // Takes the full width but at most 150 of the height: 400 available gives 150, and 120 gives
    // 120.
    void OnMeasure(const FrameMeasureMsg& measure) override {
        *measure.size = {measure.width, std::min(measure.height, 150.f)};
    }

    void Clear() { ShowAll(false); }
    // Shows the hero's model, name, profession and description.
    void SetHero(const VnHeroDetail& detail) {
        // Both numbers are used for lookups below, so they are checked before anything changes.
        if (detail.hero >= HERO_COUNT || detail.profession >= PROFESSION_COUNT)
            return ShowAll(false);
        // The skeleton is required. The part file may be 0, but any other value has to be a valid
        // file id.
        const bool hasModel = FileIsId(detail.skeletonFile) && (!detail.partFile || FileIsId(detail.partFile));
        if (hasModel)
            SetModel(detail);
        const HeroRecord& hero = ConstHeroGet(detail.hero);
        CtlTextSetText(Child(CHILD_NAME), TextEncodeId(hero.name));
        CtlTextSetText(Child(CHILD_PROFESSION), TextEncodeId(ConstCharGetProfessionName(detail.profession)));
        CtlTextSetText(Child(CHILD_DESCRIPTION), TextEncodeId(hero.description));
        // The view may still be scrolled down from the previous hero's text.
        CtlViewSetVertScrollPos(Child(CHILD_DESCRIPTION), 0);
        ShowAll(true);
        // Has to follow ShowAll, which shows the doll as well. Without a model, the doll could
        // otherwise still show the previous hero.
        FrameShow(Child(CHILD_DOLL), hasModel);
    }

private:
    enum : u32 { CHILD_DOLL, CHILD_NAME, CHILD_PROFESSION, CHILD_DESCRIPTION };

    void SetModel(const VnHeroDetail& detail) const {
        HModel model = nullptr;
        f32 unusedScale;
        // CompositeCreate hands out two handles, the composite and the model. Both are released
        // when this method returns, so the message to the doll must be sent before that.
        const HandlePtr<HComposite> composite(
            CompositeCreate(detail.skeletonFile, detail.partFile, {}, &model, &unusedScale));
        const HandlePtr<HModel> modelOwner(model);
        Send(CHILD_DOLL, DOLL_SET_COMPOSITE, composite.get());
    }
    void ShowAll(bool show) {
        CtlForEachChild(frame, [=](HFrame child) { FrameShow(child, show); });
        FrameInvalidateLayout(frame);
    }
    void Arrange(UiPlacer& placer) override {
        constexpr f32 dollWidth = 96, extraHeight = 64;         // the model extends above the pane
        // The doll is placed by hand, outside the flow of the placer, and is taller than the pane:
        // with 150 remaining it is 214 high. The gap below reserves its width, so that the texts
        // start to the right of it.
        if (!placer.isMeasuring)
            FrameSetRect(Child(CHILD_DOLL), {0, 0}, {dollWidth, placer.remaining.Height() + extraHeight});
        placer.AddGap(MARGINS_LEFT, dollWidth);
        placer.Place(Child(CHILD_NAME), UiPlacer::STACK_WIDE);
        placer.Place(Child(CHILD_PROFESSION), UiPlacer::STACK_WIDE);
        placer.AddGap(MARGINS_TOP, FontHeight());
        placer.Place(Child(CHILD_DESCRIPTION), MARGINS_FULL_WIDTH | MARGINS_FULL_HEIGHT);
    }
};

// Returns a cell of the sheet with the icons. Each cell is followed by its highlighted version.
u32 GetElementIconCell(u32 flags) {
    enum : u32 { CELL_FAR_BACK = 0, CELL_BACK = 2, CELL_ON = 4, CELL_FAR_ON = 6, CELL_ZOOM = 8 };
    // If several flags are set, the first test that matches wins. VN_ICON_BACK is 0 and can't be
    // tested as a bit, so it is what remains at the end.
    if (flags & VN_ICON_FAR_BACK)
        return CELL_FAR_BACK;
    if (flags & VN_ICON_ON)
        return CELL_ON;
    if (flags & VN_ICON_FAR_ON)
        return CELL_FAR_ON;
    return flags & VN_ICON_ZOOM ? CELL_ZOOM : CELL_BACK;
}

}  // namespace

intptr_t VnHeroDetailProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CHeroDetail>(msg, a, b); }

intptr_t VnElementIconProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    constexpr UiSheet sheet = {ITEM_FILE_ELEMENT_ICONS, {128, 64}, {21, 21}};
    if (msg.message == FRAME_MSG_GET_INSETS)
        return 0;
    if (msg.message != FRAME_MSG_DRAW_PART)
        return FrameDefaultProc(msg, a, b);
    const auto& part = a.Ref<FrameDrawPartMsg>();
    // Returns without calling the default procedure, so that the other parts of the button draw
    // nothing.
    if (part.part != 0)
        return 0;
    // VN_ICON_ON, for example, gives cell 4, and cell 5 while the button is highlighted.
    u32 cell = GetElementIconCell(msg.procFlags);       // the flags of this procedure are the element
    if (CtlQuery(msg.frame, CTL_BTN_IS_HIGHLIGHTED) != 0)
        ++cell;
    sheet.Draw(msg.frame, part.rect, cell, u32(part.layer));
    return 0;
}
