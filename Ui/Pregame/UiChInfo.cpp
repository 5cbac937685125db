#include "Game/Client/CharData.h"
#include "Game/Const/ConstChapter.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Pregame/UiChSelect.h"
#include "Ui/Pregame/UiChSummary.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiPage.h"

namespace {

const char16_t* DescribeProfessions(u32 primary, u32 secondary) {
    constexpr u32 unknown = 3, both = 767;
    if (primary >= PROFESSION_COUNT)
        primary = 0;
    if (!secondary || secondary >= PROFESSION_COUNT)
        return TextEncodeId(primary ? ConstCharGetProfessionName(primary) : unknown);
    return TextEncodeIdArgs(both, {{TextCoded1, TextEncodeId(ConstCharGetProfessionName(primary))},
                                   {TextCoded2, TextEncodeId(ConstCharGetProfessionName(secondary))}});
}

class CInfo : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        for (u32 line = 0; line < LINES; ++line)
            AddText(line, nullptr, SIZES);
        FrameSetFont(Child(NAME), UI_FONT_HEADING);
        FrameSetFont(Child(PROFESSION), UI_FONT_LABEL);
        UiIgnoreMouse(frame);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            UiDrawImage(frame, {0, 0, content.width, content.height + 36}, UI_FILE_INFO_SHADOW, {128, 128}, 0);
    }

    void Show(FrameArg a) {
        enum : u32 { MALE = 11, FEMALE = 10, AT = 455, ROLEPLAY = 456, PVP, LEVEL_TEXT, NOTHING = 460, UNDERWAY = 511 };
        const auto& character = a.Ref<const GcCharacterRecord>();
        const auto summary = UiChSummaryDecode(character);
        const bool isFemale = summary && CharCliUnpackAppearance(CHAR_SEX, summary->appearance);
        const auto set = [&](u32 line, const char16_t* text) {
            CtlTextSetText(Child(line), TextAppendId(text, isFemale ? FEMALE : MALE));
        };
        CtlTextSetText(Child(NAME), TextEncodePlain(character.name));
        for (u32 line = PROFESSION; line < LINES; ++line)
            FrameShow(Child(line), (line == NO_INFORMATION) == !summary);
        FrameInvalidateLayout(frame);
        if (!summary)
            return void(set(NO_INFORMATION, TextEncodeId(NOTHING)));

        set(PROFESSION, DescribeProfessions(UiChSummaryGetProfession(*summary), summary->secondary));
        set(KIND, TextEncodeId(summary->isPvp ? PVP : ROLEPLAY));
        set(LEVEL, TextEncodeIdArgs(LEVEL_TEXT, {{TextNum1, summary->level}}));
        if (!summary->isPvp && summary->campaign && summary->campaign < CHAPTER_COUNT)
            set(CAMPAIGN, TextEncodeId(ConstChapterGetText2(summary->campaign)));
        else
            FrameShow(Child(CAMPAIGN), false);

        const u32 place = UiChSummaryHasLocation(*summary)           ? UNDERWAY
                          : summary->map && summary->map < MAP_COUNT ? ConstMissionGet(summary->map).name
                                                                     : TextIdNone;
        const bool wasSeen = place && place != TextIdNone;
        FrameShow(Child(PLACE), wasSeen);
        if (wasSeen)
            CtlTextSetText(Child(PLACE), TextEncodeIdArgs(AT, {{TextCoded1, TextEncodeId(place)}}));
    }
    static constexpr UiMessage<CInfo> MESSAGES[] = {{UI_CH_INFO_SHOW, &CInfo::Show}};

private:
    enum : u32 { NAME, PROFESSION, KIND, CAMPAIGN, LEVEL, PLACE, NO_INFORMATION, LINES };

    void Arrange(UiPlacer& placer) override {
        const f32 gap = FontHeight() / 2;
        placer.AddGap(MARGINS_LEFT, 15);
        const f32 margin = std::exchange(placer.totalSize.width, 0);
        for (u32 line = 0; line < LINES; ++line)
            if (FrameIsShown(Child(line))) {
                placer.AddGap(MARGINS_TOP, gap);
                placer.Place(Child(line), UiPlacer::STACK);
            }
        placer.totalSize = {std::max(placer.totalSize.width + margin, 256.f),
                            std::max(placer.totalSize.height + gap, 140.f)};
    }
};

}  // namespace

intptr_t UiChInfoProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CInfo>(msg, a, b); }
