import { afterEach, expect, test, vi } from 'vitest';
import type { MessageOrder } from '@/services/chat/chat-records';
import { chat, holding, message, OWN_DEVICE, PEER } from './chat-fixture';
import { createLostTexts } from './lost-texts';
import type { MessageSender } from './text-delivery';

const own = (seq: number) =>
  message(`${OWN_DEVICE}:${seq}`, seq, {
    ...{ fromMe: true, status: 'sent', sentSeq: seq, sentDev: OWN_DEVICE },
    order: { l: seq, c: 0, dev: OWN_DEVICE, seq },
  });

afterEach(() => void vi.useRealTimers());

test('a lost text is sent again once, as it stands now, unless it was deleted', async () => {
  const messages = [own(1), own(2), own(3)];
  const [lost, deleted] = messages;
  const state = holding(chat({ messages }));
  const send = vi.fn<MessageSender>(async () => ({ seq: 1, deviceHex: OWN_DEVICE }));
  const { repairLost } = createLostTexts(state, {
    writeMessage: vi.fn(),
    stored: { find: async () => null, before: async () => ({ messages: [], hasMore: false }) },
    finder: () => async (_conversation, texts) => {
      state.replace('c1', (conversation) => ({
        ...conversation,
        messages: conversation.messages
          .filter(({ id }) => id !== deleted?.id)
          .map((entry) => (entry.id === lost?.id ? { ...entry, text: 'edited' } : entry)),
      }));
      return texts.slice(0, 2);
    },
    sender: () => send,
    groupSender: () => null,
  });
  const repair = () => repairLost(chat({ messages }), messages, []);
  const ids = new Set([lost?.id, deleted?.id]);

  vi.spyOn(console, 'warn').mockReturnValue();
  send.mockRejectedValueOnce(new Error('offline'));
  for (const _ of [1, 2, 3]) expect(await repair()).toEqual(ids);
  expect(send).toHaveBeenCalledTimes(2);
  expect(send).toHaveBeenLastCalledWith(
    ...([PEER, 'edited', expect.objectContaining({ order: lost?.order })] as const),
  );
});

test('a text that stays missing is looked for less and less often, however many receipts come', async () => {
  vi.useFakeTimers();
  const messages = [{ ...own(1), sentAgain: true }];
  const find = vi.fn(async (_conversation: object, texts: readonly MessageOrder[]) => texts);
  const { repairLost } = createLostTexts(holding(chat({ messages })), {
    writeMessage: vi.fn(),
    finder: () => find,
    sender: () => null,
    groupSender: () => null,
  });
  for (let second = 0; second < 3600; second += 1) {
    expect((await repairLost(chat({ messages }), messages, [])).size).toBe(1);
    vi.advanceTimersByTime(1000);
  }
  const searches = find.mock.calls.filter(([, texts]) => texts.length > 0);
  expect(searches.length).toBeGreaterThan(3);
  expect(searches.length).toBeLessThan(12);
});
