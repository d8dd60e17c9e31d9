import { pageWidth } from '@/platform/views/page-width';
import { BOTTOM_INSET_TRIM, bottomGapWithTrim, horizontalScale } from './layout-constants';

export * from './layout-constants';

/** Read only once, so that sizes don't change when the phone is turned. */
const WINDOW_W = pageWidth();

/** Scales a length of the design to this phone. */
export const hs = (x: number): number => horizontalScale(x, WINDOW_W);

/**
 * The space below the lowest controls. `gap` is their distance from the screen's bottom edge in the
 * designer's drawing, `bottomInset` the height of this phone's bottom safe area.
 */
export const bottomGap = (gap: number, bottomInset: number): number =>
  bottomGapWithTrim(gap, bottomInset, BOTTOM_INSET_TRIM);

/** The horizontal padding of the welcome pages and their texts. */
export const SCREEN_PAD = hs(30);
export const TEXT_PAD = hs(16);
