/** The screen that the designs were drawn for, in points. */
export const DESIGN_W = 402;
export const DESIGN_H = 874;
export const HOME_INDICATOR = 34;

/** Smallest gap between the content and the bottom safe area. */
export const MIN_VISIBLE_GAP = 12;
/** Of the welcome buttons, from the bottom edge of the design. */
export const BOTTOM_GAP = 30;
/** Taken off the bottom safe-area inset before it is added. */
export const BOTTOM_INSET_TRIM = 0;

// The welcome pages, from here to the end.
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
/** The dot of the current page is a short bar. */
export const DOT_ACTIVE_W = 24;
export const DOT_ACTIVE_RADIUS = 4;
export const DOT_ACTIVE_COLOR = '#483F61';

/** A length of the design on a screen of this width, in whole points. */
export const horizontalScale = (x: number, width: number): number =>
  Math.round(x * (width / DESIGN_W));

/** `gap` is measured from the bottom edge of the design, whose home indicator it includes. */
export const bottomGapWithTrim = (gap: number, bottomInset: number, trim: number): number =>
  Math.max(0, bottomInset - trim) + Math.max(gap - HOME_INDICATOR, MIN_VISIBLE_GAP);
