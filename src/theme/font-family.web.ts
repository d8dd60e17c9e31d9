import type * as Phones from './font-family';

/** Browsers would draw in Times what a font lacks, and everything until it has loaded. */
export const FontFamily: typeof Phones.FontFamily = {
  regular: 'NotoSansSC-Regular, sans-serif',
  medium: 'NotoSansSC-Medium, sans-serif',
  bold: 'NotoSansSC-Bold, sans-serif',
  monoRegular: 'RobotoMono-Regular, monospace, NotoSansSC-Regular',
  monoMedium: 'RobotoMono-Medium, monospace, NotoSansSC-Medium',
  pwMask: 'QuendaPwMask',
};

/** The fonts themselves claim all weights, so that none is drawn bolder than it is. */
export const NAMES_WEIGHT: typeof Phones.NAMES_WEIGHT = true;
