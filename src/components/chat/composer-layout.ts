/** How high the composer is taken to be until it has been measured. */
export const BAR_H = 56;
/** Between the keyboard and the newest message, beside the composer. */
export const EXTRA_GAP = 6;
/** Above the bottom safe-area inset. */
export const EMOJI_PAD_H = 257;
