// What the texts of all document pages share.

export const PAGE_VIEWPORT =
  '<meta name="viewport" content="width=device-width, initial-scale=1, maximum-scale=3">';

/** Means the same to a script, and can't end the element that holds it. */
export const escapeScriptText = (text: string): string =>
  text.replace(/<(\/script|!--)/gi, '<\\$1');
