import { utf8ToBytes } from '@noble/hashes/utils.js';
import { expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { hasCode } from '@/lib/errors';
import { memorySecrets } from '@/services/groups/secret-store-fixture';
import { decodePrivacyLeave, encodePrivacyLeave, privacyAdmissionId } from './privacy-leave';
import { createPrivacyLeaveOutbox } from './privacy-leave-outbox';

const BODY = 'ab'.repeat(16);
const DID = canonicalDid(BODY);
const GROUP = '00112233445566778899aabbccddeeff';
const [FIRST, SECOND] = ['01'.repeat(32), '02'.repeat(32)] as const;

function setUp() {
  const { store, entries } = memorySecrets();
  const send = vi.fn(async (_did: string, _groupId: string, _admissionId: string) => {});
  const sent = () => send.mock.calls.map(([, , admissionId]) => admissionId);
  return { outbox: createPrivacyLeaveOutbox(store), store, entries, send, sent };
}

test('a notice reads the same on every device', () => {
  const key = Uint8Array.from({ length: 32 }, (_, place) => place);
  expect(privacyAdmissionId(key)).toBe(
    'cad85ee4af96ea554c143704184517483e6930e1056441ab95cd543fb914bfb1',
  );
  const notice = encodePrivacyLeave(GROUP, FIRST);
  expect(notice).toHaveLength(125);
  expect(decodePrivacyLeave(notice)).toEqual({ groupId: GROUP, signPub: FIRST });

  const text = `kelbo.private-group-left.v1/${GROUP}/${FIRST}`;
  for (const other of [
    text.slice(0, -1),
    `${text}0`,
    text.replace('aa', 'AA'),
    text.replace('v1', 'v2'),
  ]) {
    expect(decodePrivacyLeave(utf8ToBytes(other))).toBeNull();
  }
  try {
    encodePrivacyLeave(GROUP.toUpperCase(), FIRST);
    expect.unreachable();
  } catch (error) {
    expect(hasCode(error, 'ERR_PRIVACY_LEAVE_NOTICE')).toBe(true);
  }
});

test('sends each notice once, and those that failed the next time', async () => {
  const { outbox, entries, send, sent } = setUp();
  await outbox.enqueue(DID, GROUP, FIRST);
  await outbox.enqueue(DID, GROUP, FIRST);
  await outbox.enqueue(DID, GROUP, SECOND);

  send.mockResolvedValueOnce().mockRejectedValueOnce(new Error('offline'));
  const flushes = [outbox.flush(DID, send), outbox.flush(DID, send)];
  expect((await Promise.allSettled(flushes)).map(({ status }) => status)).toEqual([
    'rejected',
    'rejected',
  ]);
  expect(sent()).toEqual([FIRST, SECOND]);

  await outbox.flush(DID, send);
  expect(sent()).toEqual([FIRST, SECOND, SECOND]);
  expect(entries.size).toBe(0);
});

test('what is queued while a flush runs waits for the next one', async () => {
  const { outbox, store, send, sent } = setUp();
  await outbox.enqueue(DID, GROUP, FIRST);
  send.mockImplementationOnce(async () => outbox.enqueue(DID, GROUP, SECOND));
  await outbox.flush(DID, send);
  expect(sent()).toEqual([FIRST]);
  await outbox.flush(DID, send);
  expect(sent()).toEqual([FIRST, SECOND]);

  store.get.mockClear();
  await outbox.flush(DID, send);
  expect(store.get).not.toHaveBeenCalled();
});

test('remembers the last admission until the identity goes', async () => {
  const { outbox, entries } = setUp();
  await outbox.rememberAdmission(DID, GROUP, FIRST);
  await outbox.rememberAdmission(DID, GROUP, SECOND);
  await outbox.enqueue(DID, GROUP, SECOND);
  expect(await outbox.lastAdmission(DID, GROUP)).toBe(SECOND);
  await outbox.clear(DID);
  expect(await outbox.lastAdmission(DID, GROUP)).toBeNull();
  expect(entries.size).toBe(0);
});
