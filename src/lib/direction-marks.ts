/** The characters of `DIRECTION_MARKS`, as part of a pattern. */
export const DIRECTION_MARK = String.raw`\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069`;

/**
 * These characters are invisible and change the direction of text, so that "exe.pdf" could really
 * be an "fdp.exe".
 */
export const DIRECTION_MARKS = new RegExp(`[${DIRECTION_MARK}]`, 'g');
