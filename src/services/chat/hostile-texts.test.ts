import { expect, test } from 'vitest';
import { redact, withoutPeople } from '@/diagnostics/log-text';
import { webAddress } from '@/lib/linkify';
import { searchableText } from '@/services/chat/codecs/searchable-text';
import { parseOgTags } from '@/services/chat/link-preview';
import { normalizeWsUrl } from '@/services/sfu/ws-url';

/** With a text this long, code that takes quadratic time practically never ends. */
const LENGTH = 3_000_000;

test.each<[string, string, (text: string) => unknown]>([
  ['a message of accents', '\u0301\u0316', searchableText],
  ['a host of accents', '\u0301\u0316', (text) => webAddress(`https://${text}`)],
  ['a tag that is one long word', 'a', (text) => parseOgTags(`<meta ${text}>`, 'https://a.b')],
  ['an error that names an endless script', 'a', (text) => withoutPeople('msg', `${text}.js`)],
  ['a log line of beginnings of secrets', 'eyJ-', redact],
  ['an address of slashes', '/', (text) => normalizeWsUrl(`${text}a`)],
])('%s is read in a moment', (_name, piece, read) => {
  expect(() => read(piece.repeat(LENGTH / piece.length))).not.toThrow();
});
