/** `JSON.parse` for secrets: the engine's own error quotes the text, and errors reach the log. */
export function parseSecretJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new SyntaxError('not JSON');
  }
}
