/** The size in points of the screen for which the designs were drawn. */
export const DESIGN_W = 402;
export const DESIGN_H = 874;
export const HOME_INDICATOR = 34;

/** The smallest distance between the content and the bottom safe area. */
export const MIN_VISIBLE_GAP = 12;
/**
 * The distance of the welcome buttons from the bottom edge in the design. `bottomGap` adapts it to
 * the phone.
 */
export const BOTTOM_GAP = 30;
/** How far the lowest controls of a page may reach into the bottom safe area. */
export const BOTTOM_INSET_TRIM = 0;

// All constants from here on belong to the welcome pages.
export const BTN_H = 50;
export const BTN_RADIUS = 999;
export const BTN_GAP = 20;
export const BTN_TEXT_SIZE = 17;
export const BTN_TEXT_LH = 20.4;
export const BTN_FILL_BG = '#483F61';
export const BTN_FILL_TEXT = '#FFFFFF';
export const BTN_LINE_BG = '#FFFFFF';
export const BTN_LINE_BORDER = '#CBD2DD';
export const BTN_LINE_TEXT = '#483F61';

export const ART_RADIUS = 26;
export const ART_TOP_GAP = 48;

export const TITLE_GAP = 32;
export const TITLE_SIZE = 22;
export const TITLE_LH = 26.4;
export const TITLE_COLOR = '#1A1A1A';

export const SUB_GAP = 24;
export const SUB_SIZE = 15;
export const SUB_LH = 18;
export const SUB_COLOR = '#5A6472';

export const DOTS_GAP = 36;
export const DOT_SIZE = 8;
export const DOT_GAP = 8;
export const DOT_COLOR = '#CBD2DD';
/** The width of the current page's dot, which is a short bar. */
export const DOT_ACTIVE_W = 24;
export const DOT_ACTIVE_RADIUS = 4;
export const DOT_ACTIVE_COLOR = '#483F61';

/** Scales a length of the design to a screen of the given width, in whole points. */
export const horizontalScale = (x: number, width: number): number =>
  Math.round(x * (width / DESIGN_W));

/**
 * Returns how far controls stay from the phone's bottom edge. `gap` is that distance in the design,
 * including the home indicator. `trim` is how far they may reach into the bottom safe area.
 */
export const bottomGapWithTrim = (gap: number, bottomInset: number, trim: number): number =>
  Math.max(0, bottomInset - trim) + Math.max(gap - HOME_INDICATOR, MIN_VISIBLE_GAP);
