/** The names under which the fonts are loaded at the start. */
export const FontFamily = {
  regular: 'NotoSansSC-Regular',
  medium: 'NotoSansSC-Medium',
  bold: 'NotoSansSC-Bold',
  monoRegular: 'RobotoMono-Regular',
  monoMedium: 'RobotoMono-Medium',
  /** Draws every character of a hidden password as a dot. */
  pwMask: 'QuendaPwMask',
};

/** Whether texts also need a `fontWeight`, for characters that these fonts lack. */
export const NAMES_WEIGHT: boolean = false;
