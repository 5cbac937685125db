#pragma once
#include "Game/Client/AcctTemplate.h"

#include <map>
#include <string>

// The saved templates that were found, by their ids. They lie with the account's other state.
struct AcctTemplateStore {
    struct Folder {
        u32 kind;
        std::u16string name;                        // whole, as AcctCliTemplate.h describes it
    };
    struct Template : Folder {
        std::u16string file;                        // its name on the disk, with the extension
        bool isLoaded = false;
        SkillTemplate skills;                       // of the two, the one that the kind has
        EquipmentTemplate equipment;
    };
    bool isListed[TEMPLATE_KINDS] = {};
    u32  lastId = 0;
    std::map<u32, Folder> folders;
    std::map<u32, Template> templates;

    static AcctTemplateStore& Get();
};
