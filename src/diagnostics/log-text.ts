/** Removes secrets from log lines and limits their length. */

/** The longest console message that is logged, in characters. */
export const LOG_LINE_MAX = 2000;
const ERROR_TEXT_MAX = 500;

const SECRET_NAMES = [
  /(token|secret|password|passwd|authorization|cookie|mnemonic|privkey|private_key|privatekey|signature)$/i,
  /^(sig|seed)$/i,
  /[a-z]Sk$/,
];

const SECRET_TEXTS: [pattern: RegExp, replacement: string][] = [
  [/\bBearer\s+[\w.~+/=-]+/g, 'Bearer ***'],
  // Only the beginning has to be there, because the text may have been cut off within the secret.
  // And a pattern that also asks for an end would search a text of many beginnings for minutes.
  [/\beyJ[\w-]{8,}(?:\.[\w-]*)*/g, 'eyJ***'],
  [/(^|[?&;\s])(access_token|token|password|secret|signature|sig|key)=[^&\s"';]+/gi, '$1$2=***'],
  // The secret's closing quote is optional, because the text may have been cut off within the
  // secret.
  [
    /((?:token|secret|password|passwd|private_key|privatekey|privkey|mnemonic|signature)"\s*:\s*)"(?:\\[\s\S]|[^"\\])*"?/gi,
    '$1"***"',
  ],
];

export const redact = (text: string): string =>
  SECRET_TEXTS.reduce((safe, [pattern, replacement]) => safe.replace(pattern, replacement), text);

export function redactField(name: string, value: unknown): unknown {
  const isSecret = SECRET_NAMES.some((pattern) => pattern.test(name));
  if (isSecret) return (value ?? '') === '' ? value : '***';
  return typeof value === 'string' ? redact(cutLine(value)) : value;
}

/**
 * Matches names of scripts, which stay in the log, and ids of identities, devices and groups, which
 * are removed together with a message number after them.
 */
const SCRIPTS_AND_NAMES = /(?<!\w)(\w+\.js)|[0-9a-f]{12,}(?::\d+)?/g;
/**
 * Fields that the log omits, because their values would show that two people's logs are about the
 * same chat, message or meeting.
 */
const MARKS = new Set(['conv', 'marks', 'meeting', 'ts', 'ol', 'oc', 'os', 'bytes']);

/**
 * Removes what would show who writes to whom. This log is sent to a server under the identity's
 * name, and comparing the logs of two people must not show that they write to each other.
 */
export function withoutPeople(name: string, value: unknown): unknown {
  if (MARKS.has(name)) return undefined;
  if (typeof value !== 'string') return value;
  return value.replace(SCRIPTS_AND_NAMES, (_, script?: string) => script ?? '…');
}

export const cutLine = (text: string): string =>
  text.length > LOG_LINE_MAX ? `${text.slice(0, LOG_LINE_MAX)}…` : text;

/** Formats the arguments of a console call as text. */
export function formatArgs(args: readonly unknown[]): string {
  let text = '';
  for (const [index, arg] of args.entries()) {
    text += (index === 0 ? '' : ' ') + asText(arg);
    if (text.length > LOG_LINE_MAX) break;
  }
  return cutLine(text);
}

function asText(value: unknown): string {
  if (typeof value !== 'object' || value === null) return String(value);
  if (value instanceof Error) return `${value.name}: ${value.message}`;
  if (ArrayBuffer.isView(value)) return `<bytes ${value.byteLength}>`;
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}

/** Returns the fields of an "error" event. */
export function describeError(error: unknown): { msg: string; stack?: string } {
  try {
    const msg = error instanceof Error ? `${error.name}: ${error.message}` : String(error);
    const stack = (error as { stack?: unknown } | null | undefined)?.stack;
    return {
      msg: msg.slice(0, ERROR_TEXT_MAX),
      ...(stack ? { stack: String(stack).slice(0, LOG_LINE_MAX) } : {}),
    };
  } catch {
    return { msg: '?' };
  }
}
