import { expect, test } from 'vitest';
import { hlcEncode10 } from '@/services/relay/addresses';
import { cursorBehind } from './received-cursor';
import { encodeCursor, type PullCursor } from './stored-messages';

const NOW = Date.now();
const YEAR_MS = 365 * 24 * 3_600_000;
const at = (l: number) => encodeCursor(hlcEncode10({ l, c: 0 }), new Uint8Array(16), 1);
const messageOf = (l: number) => ({ hlc: { physicalTime: `${l}` } });
const page = [messageOf(NOW - 2000), messageOf(NOW - 1000)];

interface Case {
  name: string;
  cursor: unknown;
  messages?: typeof page;
  before?: PullCursor;
  isBelieved?: boolean;
}

test.each<Case>([
  { name: 'that of the last message', cursor: at(NOW - 1000), isBelieved: true },
  { name: 'a later place, for a message that came late', cursor: at(NOW), isBelieved: true },
  {
    name: 'the future, where a message says so',
    ...{ cursor: at(NOW + YEAR_MS), messages: [messageOf(NOW + YEAR_MS)], isBelieved: true },
  },
  {
    name: 'the future, behind such a message',
    ...{ cursor: at(NOW + YEAR_MS), before: at(NOW + YEAR_MS), isBelieved: true },
  },
  { name: 'the future without a reason', cursor: at(NOW + YEAR_MS) },
  { name: 'anything behind an empty page', cursor: at(NOW), messages: [] },
  { name: 'no clock', cursor: { ...at(NOW), hlc: 'x' } },
  { name: 'no device', cursor: { ...at(NOW), senderDeviceId: 7 } },
  {
    name: 'a device with spare bits',
    cursor: { ...at(NOW), senderDeviceId: `${'A'.repeat(21)}B==` },
  },
  { name: 'no number', cursor: { ...at(NOW), senderSeq: {} } },
  { name: 'a number that no store accepts', cursor: { ...at(NOW), senderSeq: `${2n ** 64n}` } },
  { name: 'a word', cursor: 'constructor' },
])('a cursor that names $name', ({ cursor, messages = page, before, isBelieved = false }) => {
  const reply = { messages, maxPullIndex: cursor as PullCursor };
  expect(cursorBehind(reply, before)).toEqual(isBelieved ? cursor : undefined);
});
