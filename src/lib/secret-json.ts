/**
 * `JSON.parse` for secrets. The engine's own error message would quote the text, and errors are
 * logged.
 */
export function parseSecretJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new SyntaxError('not JSON');
  }
}
