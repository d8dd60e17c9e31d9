/** What is typed on a computer's keyboard: digits, and "Backspace". Gives how to stop. */
export const onDigitKeys =
  (_press: (key: string) => void): (() => void) =>
  () => {};
