#pragma once
#include "Engine/Image/ImgBlt.h"

#include <span>

// All blitters, in two tables. No two blitters do the same conversion.
std::span<const ImgBlitter> ImgBltPixelBlitters();  // between uncompressed formats
std::span<const ImgBlitter> ImgBltBlockBlitters();  // from and to the block formats

// Copies rows of bytes between two images of the same format.
void ImgBltCopyRows(const ImgBltArea& area, size_t rowBytes, size_t rowCount);
