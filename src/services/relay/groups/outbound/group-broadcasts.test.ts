import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { newGroupId } from '@/services/groups/normal/group-id';
import { noteOwedLine } from '@/services/groups/normal/owed-lines';
import { createGroupBroadcasts } from './group-broadcasts';

const session = { did: canonicalDid('b2'.repeat(16)), deviceId: 'dd'.repeat(16) };

function setUp() {
  vi.spyOn(console, 'warn').mockReturnValue();
  const phone = {
    groupId: newGroupId(),
    isOnline: true,
    isInGroup: true,
    signedIn: true,
    /** The texts on screen, by id. */
    shown: new Map<string, string>(),
    sent: [] as string[],
    local: vi.fn(),
  };
  const ports = {
    account: { session: () => (phone.signedIn ? session : null), sameAccount: () => true },
    chats: {
      appendIncomingGroupMessage: (_: string, row: { id: string; text: string }) =>
        void phone.shown.set(row.id, row.text),
      appendLocalGroupSystemMessage: phone.local,
    },
    groupStore: { getMyGroup: () => (phone.isInGroup ? {} : undefined) },
    async sendGroup(_: string, text: string, { order }: { order: { dev: string; seq: number } }) {
      if (!phone.isOnline) throw new Error('offline');
      phone.sent.push(`${order.dev}:${order.seq} ${text}`);
    },
  };
  const start = () => createGroupBroadcasts(ports as never);
  return { phone, start, ...start() };
}

test('a line shows here at once, and is sent as that message when it can be', async () => {
  const { phone, start, broadcastGroupSystem } = setUp();
  phone.isOnline = false;
  await broadcastGroupSystem(phone.groupId, 'Ann is here');
  await broadcastGroupSystem(phone.groupId, 'Ben is here');
  expect([...phone.shown.values()]).toEqual(['Ann is here', 'Ben is here']);

  phone.isOnline = true;
  const { sendOwedLines } = start();
  await Promise.all([sendOwedLines(phone.groupId), sendOwedLines(phone.groupId)]);
  const lines = [...phone.shown].map(([id, text]) => expect.stringMatching(`^${id} .*${text}`));
  expect(phone.sent).toEqual(lines);
});

test('a line that was noted before its time shows and is sent once', async () => {
  const { phone, broadcastGroupSystem, sendOwedLines } = setUp();
  const note = () => noteOwedLine(session.did, phone.groupId, { text: 'Ann began' });
  await note();
  await sendOwedLines(phone.groupId);
  expect([phone.shown.size, phone.sent.length]).toEqual([1, 1]);
  await note();
  await broadcastGroupSystem(phone.groupId, 'Ann began');
  await sendOwedLines(phone.groupId);
  expect([phone.shown.size, phone.sent.length]).toEqual([2, 2]);
});

test('a line shows nowhere once the group is left, and on this phone only before messaging runs', async () => {
  const { phone, broadcastGroupSystem } = setUp();
  phone.isInGroup = false;
  await broadcastGroupSystem(phone.groupId, 'Ann is here');
  expect(phone.shown.size).toBe(0);
  phone.signedIn = false;
  await broadcastGroupSystem(phone.groupId, 'Ann is here');
  expect(phone.local.mock.calls).toEqual([[phone.groupId, 'Ann is here']]);
});
