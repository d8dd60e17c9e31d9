/**
 * Rich messages travel as text, so that the code that transports them needn't know them: two NUL
 * characters, a tag and JSON. Any other body is plain text.
 */
export const NUL_PREFIX = '\0\0';

export const framePrefix = (tag: `${string}:`): string => NUL_PREFIX + tag;

/**
 * The fields of the JSON after the prefix. Empty if the body has another prefix or damaged JSON.
 */
export function frameFields(prefix: string, body: string): Record<string, unknown> {
  if (!body.startsWith(prefix)) return {};
  try {
    return Object(JSON.parse(body.slice(prefix.length)));
  } catch {
    return {};
  }
}

export const isFilledText = (value: unknown): value is string =>
  typeof value === 'string' && value !== '';
