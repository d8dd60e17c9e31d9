import { beforeEach, expect, test, vi } from 'vitest';
import { aDeviceSession } from '@/services/e2ee/device-session-fixture';
import { isStored } from './group-store-search';
import { createTextPublishing } from './text-publishing';

vi.mock('./group-store-search', () => ({ isStored: vi.fn(), findMissing: async () => [] }));

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

/** Somebody has joined in epoch 2. This device learns of that when the store answers. */
function setUp({ isUnsure = false, epoch = 1 }) {
  const session = aDeviceSession();
  const sentWith: number[] = [];
  const publishReadable = createTextPublishing({
    account: { sameAccount: () => true },
    requireVoice: async () => {},
    epochs: { isUnsure: () => isUnsure },
    async catchUp() {
      epoch = 2;
    },
    sealingEpoch: async () => epoch,
  });
  const order = { l: 1, c: 0, dev: session.deviceId, seq: 1 };
  const send = (isRepeated = false) =>
    publishReadable(session, 'ab'.repeat(16), {
      ...{ order, isRepeated },
      publish: async () => void sentWith.push(epoch),
    });
  return { send, sentWith };
}

test.each([
  { when: 'the store was away', isUnsure: true, sentWith: [1, 2] },
  { when: 'the store had answered', isUnsure: false, sentWith: [1] },
  { when: 'nobody has joined', isUnsure: true, epoch: 2, sentWith: [2] },
])('a text that was written when $when goes out with the keys $sentWith', async (row) => {
  const { send, sentWith } = setUp(row);
  await send();
  expect(sentWith).toEqual(row.sentWith);
});

test('after a restart, a copy in the store that newcomers cannot read does not count', async () => {
  const copy = { keyEpoch: 1 };
  vi.mocked(isStored).mockImplementation(async (...[, , , least = 0]) => copy.keyEpoch >= least);
  const { send, sentWith } = setUp({ epoch: 2 });
  await send(true);
  expect(sentWith).toEqual([2]);
  copy.keyEpoch = 2;
  await send(true);
  expect(sentWith).toEqual([2]);
});
