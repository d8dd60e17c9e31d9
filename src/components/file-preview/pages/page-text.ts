export const PAGE_VIEWPORT =
  '<meta name="viewport" content="width=device-width, initial-scale=1, maximum-scale=3">';

/**
 * Escapes a text for use in a script element, which it could otherwise end. The script still reads
 * the same text.
 */
export const escapeScriptText = (text: string): string =>
  text.replace(/<(\/script|!--)/gi, '<\\$1');
