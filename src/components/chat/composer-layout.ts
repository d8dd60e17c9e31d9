/** The assumed height of the composer until it has been measured. */
export const BAR_H = 56;
/** How much the gap above the composer grows while the keyboard is open. */
export const EXTRA_GAP = 6;
/** The height of the emoji pad without the safe area at the bottom. */
export const EMOJI_PAD_H = 257;
