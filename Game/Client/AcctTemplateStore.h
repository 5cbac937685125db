#pragma once
#include "Game/Client/AcctTemplate.h"

#include <map>
#include <string>

// The saved templates that were found, by id. Part of the account's state.
struct AcctTemplateStore {
    struct Folder {
        u32 kind;
        std::u16string name;                        // the whole name, as described in AcctCliTemplate.h
    };
    struct Template : Folder {
        std::u16string file;                        // file name with the extension
        bool isLoaded = false;
        SkillTemplate skills;                       // only one of the two is used, depending on the type
        EquipmentTemplate equipment;
    };
    bool isListed[TEMPLATE_KINDS] = {};
    u32  lastId = 0;
    std::map<u32, Folder> folders;
    std::map<u32, Template> templates;

    static AcctTemplateStore& Get();
};
