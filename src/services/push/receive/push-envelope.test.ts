import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { pushPullTarget } from '@/services/push/pull-target';
import { messageRefHex } from '@/services/wire/message-ref';
import { isCallExpired, type PushEnvelope, parsePushEnvelope } from './push-envelope';

const BODY = '00112233445566778899aabbccddeeff';
const DEVICE = 'a1'.repeat(16);
const GROUP = 'b2'.repeat(32);

beforeEach(() => void vi.spyOn(console, 'warn').mockReturnValue());

test('a push is read under both names of its fields, and never guessed at', () => {
  const call = { ref: 'r1', acct: '', sender: null, callPayload: '' };
  const cases: [Record<string, string>, Partial<PushEnvelope> | null][] = [
    [
      { k: '2', r: 'r1', t: '7' },
      { ...call, kind: 'call_audio', ts: 7 },
    ],
    [
      { v: '1', kind: '', k: '1', ref: 'r1', ts: '', t: '7' },
      { kind: 'msg', ts: 0 },
    ],
    [
      { kind: '3', r: 'r1', ts: 'soon', a: 'ab', d: 'AAAA' },
      { ts: 0, acct: 'ab', callPayload: '' },
    ],
    [{ kind: 'msg', ref: 'r1' }, null],
    [{ kind: 'toString', ref: 'r1' }, null],
    [{ kind: '1' }, null],
    [
      { k: '1', r: 'r1', s: BODY.toUpperCase(), sn: ' Ann ', gn: '  ' },
      { sender: { did: canonicalDid(BODY), nickname: 'Ann' } },
    ],
    [{ k: '1', r: 'r1', s: BODY.slice(1), gn: 'Walks' }, { sender: null }],
  ];
  for (const [data, envelope] of cases) {
    const read = parsePushEnvelope(data);
    if (envelope) expect(read).toMatchObject(envelope);
    else expect(read).toBeNull();
  }
});

test('a call rings for a minute, and always without a time', () => {
  const at = (ts: number) => ({ ts }) as PushEnvelope;
  const expired = [at(1000), at(999), at(0)].map((push) => isCallExpired(push, 61_000));
  expect(expired).toEqual([false, true, false]);
});

test('a push leads to the group, else to the sender, else to the device', () => {
  const refOf = (id: { groupId?: Uint8Array }) =>
    messageRefHex({ senderDeviceId: Buffer.from(DEVICE, 'hex'), senderSeq: 3, ...id });
  const sender = { did: canonicalDid(BODY) };
  const inGroup = refOf({ groupId: Buffer.from(GROUP, 'hex') });
  expect(pushPullTarget({ ref: inGroup, sender })).toEqual({ kind: 'group', groupAddrHex: GROUP });
  expect(pushPullTarget({ ref: refOf({}), sender })).toEqual({ kind: 'peer', peerDid: sender.did });
  const byDevice = { kind: 'peerByDevice', senderDeviceHex: DEVICE };
  expect(pushPullTarget({ ref: refOf({}), sender: null })).toEqual(byDevice);
  expect(pushPullTarget({ ref: 'no ref', sender })).toBeNull();
});
