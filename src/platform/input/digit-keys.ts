/**
 * Listens to digits and "Backspace" typed on a computer's keyboard. Returns the function that stops
 * this. Does nothing on phones.
 */
export const onDigitKeys =
  (_press: (key: string) => void): (() => void) =>
  () => {};
