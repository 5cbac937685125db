#pragma once
#include "Engine/Controls/CtlMsg.h"
#include "Engine/Text/Text.h"
#include "Tests/Engine/Text/TextFixture.h"
#include "Tests/Stage/Stage.h"

#include <gtest/gtest.h>

#include <utility>

// A dialog of 400 x 300 UI units in the lower left corner of the screen, which records the notifications of its
// controls. Characters are 7 wide and 14 high.
class ControlTest : public testing::Test {
protected:
    ControlTest() {
        s_notifications.clear();
        stage.Do([&] {
            LoadTexts();
            dialog = FrameCreate(0, 0, 0, DialogProc);
            FrameSetRect(dialog, {0, 0}, {400, 300});
        });
    }
    ~ControlTest() override { stage.End(); }

    // Returns "id:code(a) " for each notification since the last call. "(a)" is left out if it is 0 or large.
    static std::string TakeNotifications() { return std::exchange(s_notifications, {}); }

    HFrame Create(u32 id, FrameProc procedure, u32 style, FramePoint position, FrameSize size, FrameArg param = {}) {
        HFrame frame = 0;
        stage.Do([&] {
            frame = FrameCreate(dialog, style, id, procedure, param);
            FrameSetRect(frame, position, size);
        });
        stage.Run();
        return frame;
    }
    template <typename... Args>
    intptr_t Send(HFrame frame, u32 message, Args... args) {
        intptr_t result = 0;
        stage.Do([&] { result = FrameSendMessage(frame, message, args...); });
        return result;
    }
    void Type(std::u16string_view text) {
        for (char16_t c : text) {
            stage.KeyDown(EvtKeyA);
            stage.Type(c);
            stage.KeyUp(EvtKeyA);
        }
        stage.Run();
    }
    void PressKey(u32 key, u32 modifier = EvtKeyCount) {
        if (modifier != EvtKeyCount)
            stage.KeyDown(modifier);
        stage.Key(key);
        if (modifier != EvtKeyCount)
            stage.KeyUp(modifier);
        stage.Run();
    }

    TestFolder folder;
    Stage      stage;
    HFrame     dialog = 0;

private:
    // Loads a string file in which all strings but TextIdPlain are empty. TextEncodePlain needs that one.
    void LoadTexts() {
        std::string bytes;
        for (u32 id = 0; id <= TextIdPlain; ++id)
            bytes += TextFixture::Entry(id == TextIdPlain ? u"%str1%" : u"");
        folder.Write("texts", bytes);
        const std::u16string path = folder.Path(u"texts");
        const char16_t* name = path.c_str();
        TextSetLoadCallback([](u32) {}, TextIdPlain + 1);
        TextSetLanguageFiles(TextEnglish, 1, &name);
        TextFixture::Decode(TextEncodeId(0));
    }
    static intptr_t DialogProc(const FrameMsg& msg, FrameArg a, FrameArg b) {
        if (msg.message == FRAME_MSG_CHILD_NOTIFY && a.Ref<FrameNotify>().code >= FRAME_NOTIFY_USER) {
            const auto& notify = a.Ref<FrameNotify>();
            s_notifications += std::to_string(notify.childId) + ":" + std::to_string(notify.code);
            if (notify.a && notify.a.Word() < 1000)
                s_notifications += "(" + std::to_string(notify.a.S32()) + ")";
            s_notifications += " ";
        }
        return FrameDefaultProc(msg, a, b);
    }
    static inline std::string s_notifications;
};
