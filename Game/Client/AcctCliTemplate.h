#pragma once
#include "Game/Client/AcctTemplate.h"

#include <string>

// The player's saved templates: sets of skills or equipment (AcctTemplate.h). Each is a text file with a template code,
// in a folder for its type in the player's documents. A template's name is its path in that folder, with a backslash
// before each part, such as \Sets\Healer. Case is ignored.

enum AcctTemplateResult : u32 {
    TEMPLATE_BAD_CODE = 0,              // the file doesn't contain a valid code
    TEMPLATE_BAD_NAME = 1,              // the name is empty after removing invalid characters
    TEMPLATE_FILE_FAILED = 2,           // the file can't be read or written, or it exists already
    TEMPLATE_OK = 3,
};

// Reads the folder and sends UI_MSG_TEMPLATE_KIND_LOADED, but only on the first call.
void AcctCliTemplateList(u32 kind);
bool AcctCliTemplateIsListed(u32 kind);
void AcctCliTemplateForget(u32 kind);                       // makes the next AcctCliTemplateList read the folder again

// Both enumerate the contents of a folder. Its name ends with a backslash; for the root, it is a backslash or empty.
// Begin with id 0. After the last one, they return false and set the id to 0.
bool AcctCliTemplateNextFolder(u32 kind, const char16_t* folder, u32& id);
bool AcctCliTemplateNextTemplate(u32 kind, const char16_t* folder, u32& id);
std::u16string AcctCliTemplateCleanName(const char16_t* name);  // the name as it would be saved; may be empty
u32  AcctCliTemplateFind(u32 kind, const char16_t* name);   // the existing template with this name, or 0
bool AcctCliTemplateExists(u32 id);                         // the functions below require an existing id
const char16_t* AcctCliTemplateGetFolderName(u32 folderId); // with its path
const char16_t* AcctCliTemplateGetName(u32 id);             // without its path
u32  AcctCliTemplateGetStorage(u32 id);                     // always 0: a file
u32  AcctCliTemplateGetKind(u32 id);
constexpr u32 TEMPLATE_PATH_SIZE = 260;
void AcctCliTemplateGetFolderPath(u32 kind, char16_t (&path)[TEMPLATE_PATH_SIZE]);

// These return an AcctTemplateResult.
u32  AcctCliTemplateLoadSkill(u32 id, SkillTemplate& skills);
u32  AcctCliTemplateLoadEquipment(u32 id, EquipmentTemplate& equipment);
u32  AcctCliTemplateSaveSkill(const char16_t* name, const SkillTemplate& source);       // replaces an existing one
u32  AcctCliTemplateSaveEquipment(const char16_t* name, const EquipmentTemplate& source);
u32  AcctCliTemplateRename(u32 id, const char16_t* name);                               // fails if the name exists
u32  AcctCliTemplateDelete(u32 id);
