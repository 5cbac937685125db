#include "Engine/Text/Text.h"
#include "Ui/Game/Skill/GmCtlSkCard.h"
#include "Ui/Game/Skill/GmCtlSkImage.h"
#include "Ui/Game/Skill/GmCtlSkList.h"
#include "Ui/Game/Skill/GmCtlSkListContext.h"
#include "Ui/Game/Skill/GmSkHelpers.h"
#include "Ui/Game/Skill/GmTipSkill.h"

// Stands in for the windows of skills that are still being built.

#define ABSENT [[gnu::weak]]
#define ABSENT_PROC(name) \
    ABSENT intptr_t name(const FrameMsg& msg, FrameArg a, FrameArg b) { return FrameDefaultProc(msg, a, b); }

ABSENT_PROC(GmCtlSkCardProc)
ABSENT_PROC(GmCtlSkImageProc)
ABSENT_PROC(GmCtlSkListProc)
ABSENT_PROC(GmCtlSkProgressProc)
ABSENT_PROC(GmCtlSkStatProc)
ABSENT_PROC(GmDeckBuilderProc)
ABSENT_PROC(GmEffectProc)
ABSENT_PROC(GmEffectFloaterProc)
ABSENT_PROC(GmSkBarProc)
ABSENT_PROC(GmSkWarmupProc)
ABSENT_PROC(GmSkTomeProc)
ABSENT_PROC(GmSkPlaceProc)
ABSENT_PROC(GmSkCaptureProc)
ABSENT_PROC(GmSkMonitorProc)
ABSENT_PROC(GmTipSkillProc)
ABSENT_PROC(GmWeaponBarProc)
ABSENT_PROC(AttribFrameProc)
ABSENT_PROC(AttribListProc)
ABSENT_PROC(FeatBoardProc)
ABSENT_PROC(TemplatesLoadProc)
ABSENT_PROC(TemplatesManageProc)
ABSENT_PROC(TemplatesSaveProc)
ABSENT_PROC(TemplatesCodeProc)
ABSENT_PROC(TemplatesStorageMenuProc)
ABSENT_PROC(VnProfessionButtonProc)
ABSENT_PROC(UnlockTagButtonProc)
ABSENT_PROC(VnLearnSkillProc)
ABSENT_PROC(VnUnlockSkillProc)
ABSENT_PROC(VnUnlockItemProc)
ABSENT_PROC(VnUnlockHeroProc)
ABSENT_PROC(GmCharStatProc)
ABSENT_PROC(GmTipCharAttribProc)

ABSENT void GmCtlSkListContextRefreshAttribute(u32, u32) {}
ABSENT void GmCtlSkListContextRefreshAgent(u32) {}
ABSENT void GmCtlSkListContextRefreshParty() {}
ABSENT void GmCtlSkListContextOnPartyHero(u32, u32) {}
ABSENT void GmCtlSkListContextClear() {}
ABSENT void GmTipSkillSet(HFrame, const SkillTip&) {}
ABSENT void GmTipSkillSetFor(HFrame, u32, u32) {}
ABSENT HGrModel SkImageMakeQuadModel(const FrameRect&, HGrMaterial, Vec2, FrameSize) { return nullptr; }
ABSENT u32  GmSkGetSkillRank(u32, u32) { return 0; }
ABSENT bool GmSkIsSkillAvailable(u32) { return true; }
ABSENT void GmSkUseSkillbarSlot(u32, u32) {}
ABSENT f32  GmSkGetActivationTime(u32) { return 0; }
ABSENT const char16_t* GmSkGetTypeText(u32) { return TextEncodeId(1); }
ABSENT const char16_t* GmSkGetDescriptionRange(u32, bool) { return TextEncodeId(1); }
ABSENT const char16_t* GmSkGetDescription(u32) { return TextEncodeId(1); }
ABSENT const char16_t* GmSkGetDescriptionAt(u32, u32) { return TextEncodeId(1); }
