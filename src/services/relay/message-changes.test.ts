import { expect, test } from 'vitest';
import { framePrefix } from '@/services/chat/codecs/frame';
import { OWN_DEVICE, rowId } from '@/services/chat/messages/chat-fixture';
import { parseReaction } from '@/services/chat/messages/reaction-body';
import {
  anchorOf,
  decodeEdit,
  decodeReaction,
  encodeEdit,
  encodeReaction,
} from './message-changes';

const HEAD = { hlc: { l: 1, c: 0 } };
const id = rowId(`${OWN_DEVICE}:7`);
const anchor = anchorOf(id) ?? expect.fail();
const nobody = new Uint8Array();

const reactTo = (name: string) =>
  decodeReaction(encodeReaction(anchor, rowId(name), '👍', 'add', nobody));
const reactInTextTo = (name: string) =>
  parseReaction(`${framePrefix('react:')}${JSON.stringify({ t: name, e: '👍' })}`);
const editOf = (senderDeviceId: Uint8Array) =>
  decodeEdit(encodeEdit({ senderDeviceId, senderSeq: 7 }, { text: 'new' }), HEAD);

test('a change is only taken for a message whose name has the form of one', () => {
  expect(reactTo(id)).toEqual({ id, emoji: '👍', change: 'add' });
  expect(reactInTextTo(id)).toEqual({ id, emoji: '👍' });
  expect(editOf(anchor.senderDeviceId)).toMatchObject({ id, text: 'new' });

  const endless = 'eyJ-'.repeat(35_000);
  expect(reactTo(endless)).toBeNull();
  expect(reactInTextTo(endless)?.id).toBeUndefined();
  expect(editOf(new Uint8Array(70_000))).toBeNull();
});
