#pragma once
#include "Game/Client/AcctTemplate.h"

#include <string>

// The player's saved templates: text files with one code each, in folders of the player's documents. A template's name
// is its path in the folder of its type, with a backslash before each part: \Sets\Healer. Case is ignored.

enum AcctTemplateResult : u32 {
    TEMPLATE_BAD_CODE = 0,              // the file doesn't contain a valid code
    TEMPLATE_BAD_NAME = 1,              // the name is empty after removing invalid characters
    TEMPLATE_FILE_FAILED = 2,           // it can't be read or written, or it already exists
    TEMPLATE_OK = 3,
};

void AcctCliTemplateList(u32 kind);                         // only once; sends UI_MSG_TEMPLATE_KIND_LOADED
bool AcctCliTemplateIsListed(u32 kind);
void AcctCliTemplateForget(u32 kind);                       // the next AcctCliTemplateList reads the disk again

// Enumerate the contents of a folder, whose name ends with a backslash; the root is a backslash or empty. Begin with id
// 0. At the end they return false, and the id is 0.
bool AcctCliTemplateNextFolder(u32 kind, const char16_t* folder, u32& id);
bool AcctCliTemplateNextTemplate(u32 kind, const char16_t* folder, u32& id);
std::u16string AcctCliTemplateCleanName(const char16_t* name);  // the name as it is saved; empty if nothing is left
u32  AcctCliTemplateFind(u32 kind, const char16_t* name);   // the template that saving this name would replace; 0: none
bool AcctCliTemplateExists(u32 id);                         // the functions below require an existing one
const char16_t* AcctCliTemplateGetFolderName(u32 folderId); // the whole name
const char16_t* AcctCliTemplateGetName(u32 id);             // the last part of the name
u32  AcctCliTemplateGetStorage(u32 id);                     // 0: a file
u32  AcctCliTemplateGetKind(u32 id);
constexpr u32 TEMPLATE_PATH_SIZE = 260;
void AcctCliTemplateGetFolderPath(u32 kind, char16_t (&path)[TEMPLATE_PATH_SIZE]);

u32  AcctCliTemplateLoadSkill(u32 id, SkillTemplate& out);
u32  AcctCliTemplateLoadEquipment(u32 id, EquipmentTemplate& out);
u32  AcctCliTemplateSaveSkill(const char16_t* name, const SkillTemplate& source);       // replaces an existing one
u32  AcctCliTemplateSaveEquipment(const char16_t* name, const EquipmentTemplate& source);
u32  AcctCliTemplateRename(u32 id, const char16_t* name);                               // fails if the name exists
u32  AcctCliTemplateDelete(u32 id);
