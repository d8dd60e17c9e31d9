import { expect, test } from 'vitest';
import { CALL_MSG_TYPE, MSG_TYPE } from '@/services/wire/message-types';
import { isSelfSyncContent } from './inbound-kinds';

const [me, friend] = [1, 2].map((byte) => new Uint8Array(16).fill(byte)) as [
  Uint8Array,
  Uint8Array,
];

test.each([
  { name: 'a text to a friend', isCopy: true },
  { name: 'an edit for a friend', messageType: MSG_TYPE.EDIT, isCopy: true },
  { name: 'a text from a friend', sender: friend, receiver: me },
  { name: 'a notice to the own devices', receiver: me },
  { name: 'a text to a group', receiver: new Uint8Array(32) },
  { name: 'a receipt', messageType: MSG_TYPE.READ },
  { name: 'a call', messageType: CALL_MSG_TYPE.ACCEPT },
])('$name', ({ name: _, isCopy = false, ...message }) => {
  const text = { sender: me, receiver: friend, messageType: MSG_TYPE.MESSAGE };
  expect(isSelfSyncContent({ ...text, ...message }, me)).toBe(isCopy);
});
