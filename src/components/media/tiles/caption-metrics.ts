import { META_LH, META_SIZE, META_THEIRS } from '@/theme/bubble-metrics';

/** Measures of the caption below pictures and files, in points. */
export const CAPTION_PADDING_V = 8;
export const CAPTION_PADDING_H = 12;
export const CAPTION_FONT_SIZE = 16;
export const CAPTION_LINE_HEIGHT_DESIGN = 19.2;
/**
 * The line height that the font needs. It is more than `CAPTION_LINE_HEIGHT_DESIGN`, by
 * `CAPTION_LH_COMP` at the top and at the bottom.
 */
export const CAPTION_LINE_HEIGHT = 24;
export const CAPTION_LH_COMP = (CAPTION_LINE_HEIGHT - CAPTION_LINE_HEIGHT_DESIGN) / 2;
export const CAPTION_COLOR = '#1A1A1A';
export const CAPTION_EMOJI_SIZE = 19;
export const CAPTION_TIME_SIZE = META_SIZE;
export const CAPTION_TIME_LINE_HEIGHT = META_LH;
export const CAPTION_TIME_COLOR = META_THEIRS;
