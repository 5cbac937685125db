#pragma once
#include "Game/Client/AcctTemplate.h"

#include <map>
#include <string>

// The player's saved templates and their folders, by id. They are part of the account's state.
struct AcctTemplateStore {
    struct Folder {
        u32 kind;
        std::u16string name;                        // the whole name, as described in AcctCliTemplate.h
    };
    struct Template : Folder {
        std::u16string file;                        // path in the folder of its type
        bool isLoaded = false;
        SkillTemplate skills;                       // only one of these is used, depending on the type
        EquipmentTemplate equipment;
    };
    bool isListed[TEMPLATE_KINDS] = {};
    u32  lastId = 0;
    std::map<u32, Folder> folders;
    std::map<u32, Template> templates;

    static AcctTemplateStore& Get();
};
