import { expect, test } from 'vitest';
import { defaultPref } from '@/services/account/conv-prefs/conv-pref-model';
import type { ChatMessage, Conversation } from '@/services/chat/chat-records';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { didNamed } from '../../../test/did-named';
import { isListedInConversationList, listConversations } from './conversation-listing';

const message = (fields: Partial<ChatMessage> = {}): ChatMessage => ({
  ...{ id: rowId('m'), fromMe: false, text: 'hi', ts: 1000 },
  ...fields,
});

const noticeOf = (dev: string) => message({ system: true, order: { l: 1, c: 0, dev, seq: 1 } });

const conversation = (fields: Partial<Conversation> = {}): Conversation => ({
  ...{ id: 'c', did: didNamed('b'), unread: 0, muted: false, messages: [], hasMore: false },
  ...fields,
});

const group = (...messages: ChatMessage[]) => conversation({ kind: 'group', messages });

test.each([
  ['a person without messages', conversation(), {}, false],
  ['a person without messages, but with a draft', conversation(), { draftText: 'x' }, true],
  ['a person with a message', conversation({ messages: [message()] }), {}, true],
  ['a hidden one with a draft', conversation(), { visible: false, draftText: 'x' }, false],
  ["a group with another device's notice", group(noticeOf('bb')), {}, false],
  ["a group with this device's notice", group(noticeOf('AA')), {}, true],
  ['a group with a notice made here', group(noticeOf('~~')), {}, true],
  ['a group with a message', group(noticeOf('bb'), message()), {}, true],
  ['a group with older messages', { ...group(noticeOf('bb')), hasMore: true }, {}, true],
  ['an empty group', group(), {}, false],
])('%s', (_, listed, facts, expected) => {
  const all = { visible: true, localDeviceId: 'aa', ...facts };
  expect(isListedInConversationList(listed, all)).toBe(expected);
});

test('pins come first, the latest on top, and a draft counts as activity', () => {
  const at = (id: string, ts: number) => conversation({ id, messages: [message({ ts })] });
  const prefs = new Map(
    Object.entries({
      oldPin: { pinned: true, pinnedAt: 1 },
      newPin: { pinned: true, pinnedAt: 2 },
      draft: { draft: { text: 'x', updatedAt: 50 } },
    }).map(([id, fields]) => [id, { ...defaultPref(id), ...fields }]),
  );
  // The newest message isn't the last one: a video that is still uploading stays below it.
  const messages = [message({ ts: 45 }), message({ ts: 20, fromMe: true, status: 'sending' })];
  const all = [at('old', 10), at('new', 40), at('draft', 5), at('oldPin', 99), at('newPin', 1)];
  const rows = listConversations([...all, conversation({ messages })], prefs, (id) => id);
  expect(rows.map(({ id }) => id)).toEqual(['newPin', 'oldPin', 'draft', 'c', 'new', 'old']);
});
