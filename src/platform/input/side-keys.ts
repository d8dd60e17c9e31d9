/** The keys with which browsers turn pages: -1 for left, 1 for right. Gives how to stop. */
export const onSideKeys =
  (_turn: (direction: -1 | 1) => void): (() => void) =>
  () => {};
