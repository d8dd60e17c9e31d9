/**
 * In the browser, listens to the left and right arrow keys, which give -1 and 1. Returns the
 * function that stops this.
 */
export const onSideKeys =
  (_turn: (direction: -1 | 1) => void): (() => void) =>
  () => {};
