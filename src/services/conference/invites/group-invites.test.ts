import { expect, test, vi } from 'vitest';
import { readGroupInvite } from './group-invites';

const SIGNAL = {
  ...{ meetingId: 'ABEiM0RVZneImaq7zN3u_w', sfuWsUrl: 'wss://sfu.example', sfuPeerId: '12D3' },
  ...{ mms: new Uint8Array(32).fill(7), hostDid: new Uint8Array(16).fill(0xaa), ts: 5 },
};

test('an invite names the host as others know them', () => {
  const hostDid = `did:zq:${'a'.repeat(32)}`;
  expect(readGroupInvite({ mediaType: 'video', signal: SIGNAL })).toEqual({
    ...{ ...SIGNAL, mediaType: 'video', generation: 0, hostDid },
  });
});

test.each([
  ['no server', { sfuPeerId: '', sfuWsUrl: '' }, '(sfuWsUrl,sfuPeerId)'],
  ['half a secret', { mms: new Uint8Array(16) }, '16B'],
  ['a host who is nobody', { hostDid: new Uint8Array(5) }, '5B'],
])('an invite with %s is dropped', (_name, damage, reason) => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  expect(readGroupInvite({ signal: { ...SIGNAL, ...damage } })).toBeUndefined();
  expect(warn).toHaveBeenCalledWith(expect.stringContaining(reason));
});
