/** Letters that are written from right to left, such as Arabic ones. */
export const LEFTWARD = /[\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFC]/;

/** Letters that are written from left to right. */
export const RIGHTWARD = /[^\P{L}\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFC]/u;
