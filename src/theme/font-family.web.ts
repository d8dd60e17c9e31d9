import type * as Phones from './font-family';

/**
 * Each family for readable text has a fallback. Otherwise browsers use Times for missing
 * characters, and for all text until the font is loaded.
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
 * Browsers draw characters that the fonts lack in a fallback font, which needs a `fontWeight` to be
 * bold. The fonts themselves don't get bolder by it, because the style sheets declare each one for
 * all weights.
 */
export const NAMES_WEIGHT: typeof Phones.NAMES_WEIGHT = true;
