#pragma once
#include "Engine/Frame/FrEvent.h"
#include "Game/Client/AcctTemplate.h"

// The windows for templates of skills and equipment. The game view opens each of them when its event arrives, with the
// event's record as the create parameter. They destroy themselves.

enum TemplateWindow : u32 {
    TEMPLATE_WINDOW_CODE_EQUIPMENT, TEMPLATE_WINDOW_CODE_SKILLS, TEMPLATE_WINDOW_LOAD_EQUIPMENT,
    TEMPLATE_WINDOW_LOAD_SKILLS, TEMPLATE_WINDOW_MANAGE, TEMPLATE_WINDOW_SAVE_EQUIPMENT, TEMPLATE_WINDOW_SAVE_SKILLS,
    TEMPLATE_WINDOW_COUNT,
};
struct TemplateWindowQuery { TemplateWindow window; bool isOpen = false; };
struct TemplateLoadMsg { u32 kind, agent; };        // kind: AcctTemplateKind, in all these records
struct TemplateManageMsg { u32 kind = TEMPLATE_SKILLS; };
struct TemplateSaveMsg {
    u32 kind;
    u32 agent;                                      // agent whose current build is saved; 0: `skills` or `equipment` is
    SkillTemplate skills = {};
    EquipmentTemplate equipment = {};
};
struct TemplateCodeMsg {
    u32 agent;                                      // agent whose current build is shown; 0: `code` is
    u32 kind;
    const char16_t* code = nullptr;
    const char16_t* name = nullptr;                 // plain text
};

constexpr FrameEvent<TemplateWindow> UI_MSG_TEMPLATE_WINDOW_CLOSE = 0x100001B2;
constexpr FrameEvent<TemplateWindowQuery&> UI_MSG_TEMPLATE_WINDOW_QUERY = 0x100001B3;
constexpr FrameEvent<TemplateLoadMsg> UI_MSG_TEMPLATE_LOAD_OPEN = 0x100001B4;
constexpr FrameEvent<TemplateManageMsg> UI_MSG_TEMPLATE_MANAGE_OPEN = 0x100001B5;
constexpr FrameEvent<TemplateSaveMsg> UI_MSG_TEMPLATE_SAVE_OPEN = 0x100001B6;
constexpr FrameEvent<TemplateCodeMsg> UI_MSG_TEMPLATE_CODE_OPEN = 0x100001B7;

intptr_t TemplatesLoadProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t TemplatesManageProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t TemplatesSaveProc(const FrameMsg& msg, FrameArg a, FrameArg b);
intptr_t TemplatesCodeProc(const FrameMsg& msg, FrameArg a, FrameArg b);

// A small button with a menu that opens these windows.
intptr_t TemplatesStorageMenuProc(const FrameMsg& msg, FrameArg a, FrameArg b);
enum : u32 {
    TEMPLATE_MENU_SET_AGENT = 64,                   // a: agent
    TEMPLATE_MENU_SET_KIND = 65,                    // a: AcctTemplateKind
};
