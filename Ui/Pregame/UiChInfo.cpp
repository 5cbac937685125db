/*
 * Fills a panel with a character's name, professions, type, campaign, level and last location.
 * UI_CH_INFO_SHOW delivers a character record, which ShowCharacter decodes; ShowSummary then fills
 * in the lines, or a notice replaces them if decoding fails. The visibility of the lines links the
 * content to the layout, because Arrange stacks just those that are shown and sizes the panel to
 * fit. The panel can be reused for another character, so each call has to undo what the previous
 * one hid.
 */
#include "Game/Client/CharData.h"
#include "Game/Const/ConstChapter.h"
#include "Game/Const/ConstChar.h"
#include "Game/Const/ConstMission.h"
#include "Ui/Pregame/UiChSelect.h"
#include "Ui/Pregame/UiChSummary.h"
#include "Ui/Pregame/UiPregameFiles.h"
#include "Ui/UiPage.h"

namespace {

// Values outside the table never reach the name lookup: a primary that is too large becomes 0, and
// such a secondary counts as none. If both are 0, the result is text 3; a valid primary with
// secondary 0 gives that profession's name alone.
const char16_t* DescribeProfessions(u32 primary, u32 secondary) {
    constexpr u32 unknownText = 3, bothText = 767;
    if (primary >= PROFESSION_COUNT)
        primary = 0;
    if (!secondary || secondary >= PROFESSION_COUNT)
        return TextEncodeId(primary ? ConstCharGetProfessionName(primary) : unknownText);
    return TextEncodeIdArgs(bothText, {{TextEncoded1, TextEncodeId(ConstCharGetProfessionName(primary))},
                                       {TextEncoded2, TextEncodeId(ConstCharGetProfessionName(secondary))}});
}

class CCharacterInfo : public CUiPage {
public:
    static constexpr auto Messages() { return UiMessages{On<&CCharacterInfo::ShowCharacter>(UI_CH_INFO_SHOW)}; }

    void OnCreate(FrameArg) override {
        // The lines start empty and get their text in ShowCharacter. Their child ids are the
        // values of the enum below, whose order is also their order on the panel.
        for (u32 line = 0; line < LINE_COUNT; ++line)
            AddText(line, nullptr);
        FrameSetFont(Child(NAME), UI_FONT_HEADING);
        FrameSetFont(Child(PROFESSION), UI_FONT_LABEL);
        UiIgnoreMouse(frame);
    }
    void OnContentBuilt(const FrameContentMsg& content) override {
        // The shadow reaches 36 below the content's height.
        if (UiIsBuilding(content, 0))
            UiDrawImage(frame, {0, 0, content.width, content.height + 36}, UI_FILE_INFO_SHADOW, {128, 128}, 0);
    }

    // Shows the character's summary, or that there is none.
    void ShowCharacter(const GcCharacterRecord& character) {
        constexpr u32 textNoInformation = 460;
        const std::optional<CharSummary> summary = UiChSummaryDecode(character);
        const bool hasSummary = summary.has_value();
        // The name comes from the record, not from the summary, so it can be shown even if the
        // summary can't be decoded.
        CtlTextSetText(Child(NAME), TextEncodePlain(character.name));
        // This has to come before ShowSummary, which hides the campaign or location again if there
        // is none. Without it, a line hidden for one character would stay hidden for the next.
        for (u32 line : {PROFESSION, TYPE, CAMPAIGN, LEVEL, LOCATION})
            FrameShow(Child(line), hasSummary);
        FrameShow(Child(NO_INFORMATION), !hasSummary);
        FrameInvalidateLayout(frame);
        if (hasSummary)
            ShowSummary(*summary);
        else
            SetLine(NO_INFORMATION, TextEncodeId(textNoInformation), false);
    }

private:
    // LINE_COUNT has to stay last, as it bounds the loops over the lines.
    enum : u32 { NAME, PROFESSION, TYPE, CAMPAIGN, LEVEL, LOCATION, NO_INFORMATION, LINE_COUNT };

    // In some languages, the text depends on the character's sex.
    void SetLine(u32 line, const char16_t* text, bool isFemale) {
        enum : u32 { TEXT_FEMALE = 10, TEXT_MALE = 11 };
        // The id for the sex is appended to the encoded text, so that the text can take the
        // matching form when it is decoded.
        CtlTextSetText(Child(line), TextAppendId(text, isFemale ? TEXT_FEMALE : TEXT_MALE));
    }

    // Fills in the lines. Those for values that the character doesn't have are hidden.
    void ShowSummary(const CharSummary& summary) {
        enum : u32 { TEXT_ROLEPLAY = 456, TEXT_PVP, TEXT_LEVEL };
        const bool isFemale = CharCliUnpackAppearance(CHAR_SEX, summary.appearance);
        SetLine(PROFESSION, DescribeProfessions(UiChSummaryGetProfession(summary), summary.secondary), isFemale);
        SetLine(TYPE, TextEncodeId(summary.isPvp ? TEXT_PVP : TEXT_ROLEPLAY), isFemale);
        SetLine(LEVEL, TextEncodeIdArgs(TEXT_LEVEL, {{TextNum1, summary.level}}), isFemale);

        // PvP characters show no campaign, even if the summary has one. The range check also keeps
        // an unknown campaign out of the table lookup.
        const bool hasCampaign = !summary.isPvp && summary.campaign && summary.campaign < CHAPTER_COUNT;
        if (hasCampaign)
            SetLine(CAMPAIGN, TextEncodeId(ConstChapterGetText2(summary.campaign)), isFemale);    // its short name
        else
            FrameShow(Child(CAMPAIGN), false);

        ShowLocation(FindLocationText(summary));
    }

    void ShowLocation(u32 nameText) {
        constexpr u32 textLastSeen = 455;
        // Both 0 and TextIdNone count as no name, so a map whose entry has no name text hides the
        // line just as an unknown map does.
        const bool hasName = nameText && nameText != TextIdNone;
        FrameShow(Child(LOCATION), hasName);
        if (hasName)
            CtlTextSetText(Child(LOCATION), TextEncodeIdArgs(textLastSeen, {{TextEncoded1, TextEncodeId(nameText)}}));
    }

    // Returns the name of the place where the character was last seen, or TextIdNone.
    static u32 FindLocationText(const CharSummary& summary) {
        constexpr u32 guildHallText = 511;
        // This takes precedence over the map, which isn't looked at in that case.
        if (UiChSummaryHasLocation(summary))
            return guildHallText;
        // Map 0 and those from MAP_COUNT up have no entry to look up.
        const bool isKnownMap = summary.map && summary.map < MAP_COUNT;
        return isKnownMap ? ConstMissionGet(summary.map).name : u32(TextIdNone);
    }

    void Arrange(UiPlacer& placer) override {
        constexpr f32 leftMargin = 15, minWidth = 256, minHeight = 140;
        const f32 gap = FontHeight() / 2;
        placer.AddGap(MARGINS_LEFT, leftMargin);
        placer.totalSize.width = 0;               // becomes that of the widest line; the margin is added at the end
        for (u32 line = 0; line < LINE_COUNT; ++line) {
            // A hidden line takes up neither its height nor a gap, so the lines below it move up.
            if (!FrameIsShown(Child(line)))
                continue;
            placer.AddGap(MARGINS_TOP, gap);
            placer.Place(Child(line), UiPlacer::STACK);
        }
        // The extra gap leaves the same space below the last line as above the first. If the
        // widest line is 200, the width is 215 and is raised to 256; with a line of 300 it is 315.
        const f32 width = placer.totalSize.width + leftMargin, height = placer.totalSize.height + gap;
        placer.totalSize = {std::max(width, minWidth), std::max(height, minHeight)};
    }
};

}  // namespace

intptr_t UiChInfoProc(const FrameMsg& msg, FrameArg a, FrameArg b) { return UiCtlInstance<CCharacterInfo>(msg, a, b); }
