import { expect, test, vi } from 'vitest';
import { CALL_GROUP_MSG_TYPE, CALL_MSG_TYPE } from '@/services/wire/message-types';
import { createNormalMerge } from './normal-merge';

test('a member may invite the group to a meeting, but not ring everybody for a call', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const calls = { handleInboundSettled: vi.fn(async () => {}) };
  const merge = createNormalMerge({
    calls,
    account: { session: () => ({ did: 'did:zq:me' }) },
    groupStore: { getMyGroup: () => ({}) },
  } as never);
  const item = {
    rawGroupId: 'ab'.repeat(16),
    id: '1',
    ts: 1,
    senderDid: `did:zq:${'b2'.repeat(16)}`,
    fromMe: true,
  };
  const send = (messageType: number) =>
    merge({ ...item, messageType } as never, { role: 'member' } as never, 'store');

  await send(CALL_MSG_TYPE.INVITE_AUDIO);
  expect(calls.handleInboundSettled).not.toHaveBeenCalled();
  await send(CALL_GROUP_MSG_TYPE.GROUP_INVITE_AUDIO);
  expect(calls.handleInboundSettled).toHaveBeenCalledOnce();
});
