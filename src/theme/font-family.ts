/** Each is the name under which the font is loaded at the start. */
export const FontFamily = {
  regular: 'NotoSansSC-Regular',
  medium: 'NotoSansSC-Medium',
  bold: 'NotoSansSC-Bold',
  monoRegular: 'RobotoMono-Regular',
  monoMedium: 'RobotoMono-Medium',
  /** Its glyphs are the dots of a hidden password. */
  pwMask: 'QuendaPwMask',
};

/** Whether a text in a script that these fonts lack has to name its weight besides. */
export const NAMES_WEIGHT: boolean = false;
