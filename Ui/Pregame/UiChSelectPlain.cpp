/*
 * Lists the account's character names in one block of text, with a button to log out. The outer
 * proc creates the inner one as its only child. A click climbs from the button through both procs
 * to the parent, and both send it on under the same log-out code. None of the requests for
 * selecting or playing are handled here, so they end in FrameDefaultProc.
 */
#include "Engine/Controls/CtlBtn.h"
#include "Engine/Controls/CtlTextMl.h"
#include "Engine/Text/Text.h"
#include "Net/Conn/GcAccount.h"
#include "Ui/UiCtl.h"
#include "Ui/UiCtlInstance.h"
#include "Ui/UiPregame.h"
#include "Ui/UiSkin.h"

// Tells which characters the account has, until there is a screen to choose one. Weak, as that screen replaces it by
// being there.

namespace {

enum : u32 { CHILD_TEXT, CHILD_LOG_OUT };

intptr_t CharactersProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CREATE) {
        std::u16string names = u"Your characters:\n\n";
        GcCharacterRecord character;
        // The first index without a character ends the loop, so an account without characters gets
        // only the heading and the closing line.
        for (u32 i = 0; GcGetCharacter(i, &character); ++i)
            names = names + character.name + u"\n";
        names += u"\nThe road into the world is still being built.";
        constexpr u32 logOut = 450;
        FrameCreate(msg.frame, CTL_TEXT_ML_CENTRE, CHILD_TEXT, CtlTextMlProc,
                    TextEncodeIdArgs(TextIdPlain, {{TextStr1, names.c_str()}}), u"Text");
        FrameCreate(msg.frame, CTL_BTN_BACKGROUND, CHILD_LOG_OUT, UiCtlBtnProc, TextEncodeId(logOut), u"LogOut");
        FrameApplyForm(msg.frame, u"Characters");
    }
    // The message is tested first because `a` holds a FrameNotify only for this message.
    if (msg.message == FRAME_MSG_CHILD_NOTIFY && a.Ref<FrameNotify>().childId == CHILD_LOG_OUT
        && a.Ref<FrameNotify>().code == CTL_BTN_NOTIFY_CLICK)
        return FrameNotifyParent(msg.frame, UI_SELECT_NOTIFY_LOG_OUT);
    return FrameDefaultProc(msg, a, b);
}

}  // namespace

[[gnu::weak]] intptr_t UiChSelectProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
    if (msg.message == FRAME_MSG_CREATE) {
        FrameAddProc(FrameCreate(msg.frame, 0, 0, CharactersProc, {}, u"Characters"), UiCtlDlgProc);
        FrameApplyForm(msg.frame, u"UiCharSelect");
    }
    if (msg.message == FRAME_MSG_CHILD_NOTIFY && a.Ref<FrameNotify>().code == UI_SELECT_NOTIFY_LOG_OUT)
        return FrameNotifyParent(msg.frame, UI_SELECT_NOTIFY_LOG_OUT);
    return FrameDefaultProc(msg, a, b);
}
