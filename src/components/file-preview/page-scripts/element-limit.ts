/** With their styles and their places they take some hundred megabytes. */
const MOST_ELEMENTS = 250_000;

/** Counts what is drawn. A document of a few bytes can have one part drawn again and again. */
export function createElementLimit(most = MOST_ELEMENTS) {
  let drawn = 0;
  return (elements: number): void => {
    drawn += elements;
    if (drawn > most) throw new Error('The document has too many elements');
  };
}
