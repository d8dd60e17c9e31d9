/** The assumed height of the composer until it has been measured. */
export const BAR_H = 56;
/** The gap between keyboard and newest message, in addition to the composer's height. */
export const EXTRA_GAP = 6;
/** The height of the emoji pad without the safe area at the bottom. */
export const EMOJI_PAD_H = 257;
