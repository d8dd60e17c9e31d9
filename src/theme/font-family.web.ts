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
 * The style sheets declare each font for all weights, so browsers don't make it bolder than it is.
 */
export const NAMES_WEIGHT: typeof Phones.NAMES_WEIGHT = true;
