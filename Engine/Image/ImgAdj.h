#pragma once
#include "Engine/Image/ImgCalc.h"

// Recolouring of images in place, in their own format. Every adjustment is an affine map of the colour; each
// builder adds its step behind those already in the matrix. Alpha stays as it is.

// Rows: what blue, green and red become. Columns: the weights of blue, green and red, and an offset (0 to 255).
struct ImgAdjMatrix {
    f32 m[3][4];
};

void ImgAdjMatrixIdentity(ImgAdjMatrix& matrix);
void ImgAdjMatrixConcat(const ImgAdjMatrix& next, ImgAdjMatrix& matrix);

// Neutral: brightness 0, contrast 1. A brightness of 0.5 lifts every channel by 128.
void ImgAdjBrightnessContrast(ImgAdjMatrix& matrix, f32 brightness, f32 contrast);
void ImgAdjChannelBrightness(ImgAdjMatrix& matrix, f32 blue, f32 green, f32 red, f32 contrast);
void ImgAdjScale(ImgAdjMatrix& matrix, f32 blue, f32 green, f32 red);

// Turns the hue by an angle in radians, scales the chroma by the saturation and the grey axis by the value.
void ImgAdjHueSaturation(ImgAdjMatrix& matrix, f32 angle, f32 saturation, f32 value);

void ImgAdjApply(u8* const* levels, ImgFormat format, const ImgSize& size, u32 levelCount, const ImgAdjMatrix& matrix);
