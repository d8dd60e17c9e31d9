import { expect, test, vi } from 'vitest';
import type { SendConfirmation } from '@/services/chat/chat-records';
import { createGroupBroadcasts } from './group-broadcasts';

const GROUP = 'a1'.repeat(16);
const sent: SendConfirmation = { seq: 7, deviceHex: 'dd'.repeat(16) };

function setUp(sendGroup: () => Promise<SendConfirmation>) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const chats = { appendIncomingGroupMessage: vi.fn(), appendLocalGroupSystemMessage: vi.fn() };
  const getMyGroup = vi.fn((): object | undefined => ({}));
  const broadcasts = createGroupBroadcasts({
    chats,
    groupStore: { getMyGroup },
    sendGroup,
  } as never);
  return { ...chats, getMyGroup, ...broadcasts };
}

test('a line shows here as the message that the others get, or on this phone only', async () => {
  const online = setUp(async () => sent);
  await online.broadcastGroupSystem(GROUP, 'Ann is here');
  const row = { id: `${sent.deviceHex}:7`, text: 'Ann is here', system: true };
  expect(online.appendIncomingGroupMessage.mock.lastCall).toMatchObject([GROUP, row]);
  expect(online.appendLocalGroupSystemMessage).not.toHaveBeenCalled();

  const offline = setUp(() => Promise.reject(new Error('offline')));
  await offline.broadcastGroupSystem(GROUP, 'Ann is here');
  expect(offline.appendLocalGroupSystemMessage.mock.calls).toEqual([[GROUP, 'Ann is here']]);
});

test('a line shows nowhere when another identity signs in while it is sent', async () => {
  const { getMyGroup, broadcastGroupSystem, appendIncomingGroupMessage } = setUp(async () => {
    getMyGroup.mockReturnValue(undefined);
    return sent;
  });
  await broadcastGroupSystem(GROUP, 'Ann is here');
  expect(appendIncomingGroupMessage).not.toHaveBeenCalled();
});
