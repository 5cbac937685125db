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
    constexpr u32 unknownText = 3, bothText = 767;
    if (primary >= PROFESSION_COUNT)
        primary = 0;
    if (!secondary || secondary >= PROFESSION_COUNT)
        return TextEncodeId(primary ? ConstCharGetProfessionName(primary) : unknownText);
    return TextEncodeIdArgs(bothText, {{TextCoded1, TextEncodeId(ConstCharGetProfessionName(primary))},
                                       {TextCoded2, TextEncodeId(ConstCharGetProfessionName(secondary))}});
}

class CCharacterInfo : public CUiPage {
public:
    void OnCreate(FrameArg) override {
        for (u32 line = 0; line < LINE_COUNT; ++line)
            AddText(line, nullptr, SIZES);
        FrameSetFont(Child(NAME), UI_FONT_HEADING);
        FrameSetFont(Child(PROFESSION), UI_FONT_LABEL);
        UiIgnoreMouse(frame);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        if (UiIsBuilding(content, 0))
            UiDrawImage(frame, {0, 0, content.width, content.height + 36}, UI_FILE_INFO_SHADOW, {128, 128}, 0);
    }

    // Shows the character's summary. Lines for values that it doesn't have are hidden.
    void ShowCharacter(FrameArg a) {
        enum : u32 {
            TEXT_FEMALE = 10, TEXT_MALE = 11, TEXT_LAST_SEEN = 455, TEXT_ROLEPLAY = 456, TEXT_PVP, TEXT_LEVEL,
            TEXT_NO_INFORMATION = 460,
        };
        const auto& character = a.Ref<const GcCharacterRecord>();
        const auto summary = UiChSummaryDecode(character);
        const bool isFemale = summary && CharCliUnpackAppearance(CHAR_SEX, summary->appearance);
        // In some languages, the text depends on the character's sex.
        const auto setLine = [&](u32 line, const char16_t* text) {
            CtlTextSetText(Child(line), TextAppendId(text, isFemale ? TEXT_FEMALE : TEXT_MALE));
        };
        CtlTextSetText(Child(NAME), TextEncodePlain(character.name));
        for (u32 line = PROFESSION; line < LINE_COUNT; ++line)
            FrameShow(Child(line), (line == NO_INFORMATION) == !summary);
        FrameInvalidateLayout(frame);
        if (!summary)
            return void(setLine(NO_INFORMATION, TextEncodeId(TEXT_NO_INFORMATION)));

        setLine(PROFESSION, DescribeProfessions(UiChSummaryGetProfession(*summary), summary->secondary));
        setLine(TYPE, TextEncodeId(summary->isPvp ? TEXT_PVP : TEXT_ROLEPLAY));
        setLine(LEVEL, TextEncodeIdArgs(TEXT_LEVEL, {{TextNum1, summary->level}}));
        if (!summary->isPvp && summary->campaign && summary->campaign < CHAPTER_COUNT)
            setLine(CAMPAIGN, TextEncodeId(ConstChapterGetText2(summary->campaign)));     // its short name
        else
            FrameShow(Child(CAMPAIGN), false);

        const u32 location = FindLocationText(*summary);
        const bool hasLocation = location && location != TextIdNone;
        FrameShow(Child(LOCATION), hasLocation);
        if (hasLocation)
            CtlTextSetText(Child(LOCATION), TextEncodeIdArgs(TEXT_LAST_SEEN, {{TextCoded1, TextEncodeId(location)}}));
    }
    static constexpr UiMessage<CCharacterInfo> MESSAGES[] = {{UI_CH_INFO_SHOW, &CCharacterInfo::ShowCharacter}};

private:
    enum : u32 { NAME, PROFESSION, TYPE, CAMPAIGN, LEVEL, LOCATION, NO_INFORMATION, LINE_COUNT };

    // Returns the name of the place where the character was last seen, or TextIdNone.
    static u32 FindLocationText(const CharSummary& summary) {
        constexpr u32 guildHallText = 511;
        if (UiChSummaryHasLocation(summary))
            return guildHallText;
        return summary.map && summary.map < MAP_COUNT ? ConstMissionGet(summary.map).name : TextIdNone;
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 leftMargin = 15;
        const f32 gap = FontHeight() / 2;
        placer.AddGap(MARGINS_LEFT, leftMargin);
        placer.totalSize.width = 0;               // becomes that of the widest line; the margin is added at the end
        for (u32 line = 0; line < LINE_COUNT; ++line)
            if (FrameIsShown(Child(line))) {
                placer.AddGap(MARGINS_TOP, gap);
                placer.Place(Child(line), UiPlacer::STACK);
            }
        placer.totalSize = {std::max(placer.totalSize.width + leftMargin, 256.f),
                            std::max(placer.totalSize.height + gap, 140.f)};
    }
};

}  // namespace

intptr_t UiChInfoProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCharacterInfo>(msg, a, b); }
