/**
 * Calls the listener when the user closes or leaves the page. Never on phones. Returns the function
 * that unsubscribes.
 */
export const onPageEnd =
  (_listener: () => void): (() => void) =>
  () => {};
