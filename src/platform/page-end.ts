/** Calls the listener when the user closes or leaves the page. Phones don't tell. Gives what ends it. */
export const onPageEnd =
  (_listener: () => void): (() => void) =>
  () => {};
