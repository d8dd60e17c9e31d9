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
