#pragma once
#include "Practice/Content.h"

// Adds the text files of all languages. They are made from the files in Texts/.
void ContentAddTexts(std::vector<ContentFile>& out, const std::string& dataFolder);
