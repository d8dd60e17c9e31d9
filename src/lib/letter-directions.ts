/** Letters that are written from right to left, such as Arabic ones. */
export const LEFTWARD = /[\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFC]/;

/**
 * Letters that are written from left to right. Shorter would be `[^\P{L}…]`, but between brackets the
 * phones' script engine takes `\P{L}` for every character.
 */
export const RIGHTWARD = /(?![\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFC])\p{L}/u;
