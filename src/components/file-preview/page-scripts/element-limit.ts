/** This many elements, with their styles and layout, take some hundred megabytes. */
const MOST_ELEMENTS = 250_000;

/**
 * Throws if a document draws too many elements. Even a tiny file can have one part drawn again and
 * again.
 */
export function createElementLimit(most = MOST_ELEMENTS) {
  let drawn = 0;
  return (elements: number): void => {
    drawn += elements;
    if (drawn > most) throw new Error('The document has too many elements');
  };
}
