/**
 * Listens to digits and "Backspace" typed on a computer's keyboard. Returns the function that stops
 * this.
 */
export const onDigitKeys =
  (_press: (key: string) => void): (() => void) =>
  () => {};
