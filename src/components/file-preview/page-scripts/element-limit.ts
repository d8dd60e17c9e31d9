/** This many elements, with their styles and layout, take some hundred megabytes. */
const MOST_ELEMENTS = 250_000;

/**
 * Counts the elements that a document draws. The returned function throws if there are too many:
 * even a tiny file can have one part drawn again and again.
 */
export function createElementLimit(most = MOST_ELEMENTS) {
  let drawn = 0;
  return (elements: number): void => {
    drawn += elements;
    if (drawn > most) throw new Error('The document has too many elements');
  };
}
