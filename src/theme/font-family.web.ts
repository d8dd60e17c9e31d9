import type * as Phones from './font-family';

/**
 * Each family has a fallback. Otherwise browsers use Times for missing characters, and for all text
 * until the font is loaded.
 */
export const FontFamily: typeof Phones.FontFamily = {
  regular: 'NotoSansSC-Regular, sans-serif',
  medium: 'NotoSansSC-Medium, sans-serif',
  bold: 'NotoSansSC-Bold, sans-serif',
  monoRegular: 'RobotoMono-Regular, monospace, NotoSansSC-Regular',
  monoMedium: 'RobotoMono-Medium, monospace, NotoSansSC-Medium',
  pwMask: 'QuendaPwMask',
};

/**
 * Texts need a `fontWeight` here, for characters that the fonts lack. It doesn't make the fonts
 * themselves bolder, because the style sheets declare each font for all weights.
 */
export const NAMES_WEIGHT: typeof Phones.NAMES_WEIGHT = true;
