#pragma once
#include "Engine/Image/ImgCalc.h"

// Recolours images in place, in their own format. Each function that takes a matrix appends its adjustment to those
// that are already in the matrix. Alpha doesn't change.

// How new colours are calculated. Rows: the new blue, green and red. Columns: the weights of the old blue, green and
// red, and an offset (0 to 255).
struct ImgAdjMatrix {
    f32 m[3][4];
};

void ImgAdjMatrixIdentity(ImgAdjMatrix& matrix);
void ImgAdjMatrixConcat(const ImgAdjMatrix& next, ImgAdjMatrix& matrix);

// Brightness 0 and contrast 1 change nothing. A brightness of 0.5 adds 128 to each channel.
void ImgAdjBrightnessContrast(ImgAdjMatrix& matrix, f32 brightness, f32 contrast);
void ImgAdjChannelBrightness(ImgAdjMatrix& matrix, f32 blue, f32 green, f32 red, f32 contrast);
void ImgAdjScale(ImgAdjMatrix& matrix, f32 blue, f32 green, f32 red);

// Rotates the hue by `angle` in radians, scales the saturation, and scales the brightness by `value`.
void ImgAdjHueSaturation(ImgAdjMatrix& matrix, f32 angle, f32 saturation, f32 value);

void ImgAdjApply(u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, const ImgAdjMatrix& matrix);
