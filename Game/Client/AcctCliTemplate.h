#pragma once
#include "Game/Client/AcctTemplate.h"

#include <string>

// The player's saved templates: text files that hold a code each, in folders of the player's documents. A template's
// name is its path in the folder of its kind, begins with a backslash and has one before each part: \Sets\Healer. Upper
// and lower case are the same.

enum AcctTemplateResult : u32 {
    TEMPLATE_BAD_CODE = 0,              // the file holds something else
    TEMPLATE_BAD_NAME = 1,              // nothing is left of the name
    TEMPLATE_FILE_FAILED = 2,           // it can't be read or written, or exists already
    TEMPLATE_OK = 3,
};

void AcctCliTemplateList(u32 kind);                         // once; event UI_MSG_TEMPLATE_KIND_LOADED
bool AcctCliTemplateIsListed(u32 kind);
void AcctCliTemplateForget(u32 kind);                       // the next listing reads the disk again

// What lies directly in a folder, named as above with a backslash at its end; the root is a backslash or nothing. Begin
// with id 0; false and 0 at the end.
bool AcctCliTemplateNextFolder(u32 kind, const char16_t* folder, u32& id);
bool AcctCliTemplateNextTemplate(u32 kind, const char16_t* folder, u32& id);
std::u16string AcctCliTemplateCleanName(const char16_t* name);  // as it is saved; empty when nothing is left
u32  AcctCliTemplateFind(u32 kind, const char16_t* name);   // that saving under this name would replace; 0: none
bool AcctCliTemplateExists(u32 id);                         // those below want one that does
const char16_t* AcctCliTemplateGetFolderName(u32 folderId); // whole
const char16_t* AcctCliTemplateGetName(u32 id);             // its last part
u32  AcctCliTemplateGetStorage(u32 id);                     // 0: a file
u32  AcctCliTemplateGetKind(u32 id);
constexpr u32 TEMPLATE_PATH_SIZE = 260;
void AcctCliTemplateGetFolderPath(u32 kind, char16_t (&path)[TEMPLATE_PATH_SIZE]);

u32  AcctCliTemplateLoadSkill(u32 id, SkillTemplate& out);
u32  AcctCliTemplateLoadEquipment(u32 id, EquipmentTemplate& out);
u32  AcctCliTemplateSaveSkill(const char16_t* name, const SkillTemplate& source);       // replaces one of that name
u32  AcctCliTemplateSaveEquipment(const char16_t* name, const EquipmentTemplate& source);
u32  AcctCliTemplateRename(u32 id, const char16_t* name);                               // doesn't
u32  AcctCliTemplateDelete(u32 id);
