#pragma once
#include "Practice/Content.h"

// The string files of all languages, made from the files in Texts/.
void ContentAddTexts(std::vector<ContentFile>& out, const std::string& dataFolder);
