#pragma once
#include "Base/Platform/MainCli.h"

// What the start asks of modules that are still being built; until then they answer as absent. Each line moves to its
// module's own header with the module.

void DnEnable(bool on);
bool DnStartup();
bool DnRun(bool install, bool fullDownload, bool repair, bool fullNames);
void DnSplashClose();
void DnShutdown();
enum class DnChoice { Run, Reinstall, Uninstall, Closed };
DnChoice DnChoiceDialog(const char16_t* installedPath, bool uninstall, const char16_t* arguments);

const char16_t* DiagGetLogName();
void DiagRunDialog(const char16_t* logPath);


bool UiStart(const MainCliStartRecord& record);
void UiStop();
void UiCreateRoot();

