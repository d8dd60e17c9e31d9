import { pageWidth } from '@/platform/views/page-width';
import { BOTTOM_INSET_TRIM, bottomGapWithTrim, horizontalScale } from './layout-constants';

export * from './layout-constants';

/** Read once: turning the phone changes no length. */
const WINDOW_W = pageWidth();

/** A length of the design on this phone. */
export const hs = (x: number): number => horizontalScale(x, WINDOW_W);

/**
 * Room under the lowest controls. `gap` is their distance from the bottom edge of the design,
 * `bottomInset` that of the phone's safe area.
 */
export const bottomGap = (gap: number, bottomInset: number): number =>
  bottomGapWithTrim(gap, bottomInset, BOTTOM_INSET_TRIM);

/** Horizontal padding of the welcome pages, and of their texts. */
export const SCREEN_PAD = hs(30);
export const TEXT_PAD = hs(16);
