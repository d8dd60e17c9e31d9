import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { hexToBytes } from '@noble/hashes/utils.js';
import { expect, onTestFinished } from 'vitest';
import { WebSocketServer } from 'ws';
import { bodyOf } from '@/lib/did';
import { test } from '../kit.ts';
import { SLOW } from './callers.ts';
import { join } from './person.ts';

/**
 * An attacker's media server. It counts connections, because a device that connects also sends a
 * signed request to join.
 */
async function startFalseServer() {
  const http = createServer();
  const sockets = new WebSocketServer({ server: http });
  let connections = 0;
  sockets.on('connection', () => {
    connections += 1;
  });
  http.listen(0, '127.0.0.1');
  await once(http, 'listening');
  onTestFinished(() => void http.close());
  const { port } = http.address() as AddressInfo;
  const address = `127.0.0.1:${port}`;
  return {
    sfuApiUrl: `http://${address}/sfu/v1`,
    sfuWsUrl: `ws://${address}`,
    connections: () => connections,
  };
}

test('no device of a host signs a way into the meeting for the server of a participant', async ({
  startPhone,
}) => {
  const { connections, ...server } = await startFalseServer();
  const [ben, mallory] = await join(startPhone, 'ben', 'mallory');
  const older = await startPhone('older');
  await older.recover('google', 'ben@example.com');
  const group = await ben.phone.makeGroup('Board', [mallory.did]);
  const meetingId = await ben.phone.startMeeting(group);
  const newer = await startPhone('newer');
  await newer.recover('google', 'ben@example.com');

  const now = Date.now();
  const invitation = {
    ...{ ...server, meetingId, sfuPeerId: 'x', generation: 0 },
    ...{ mms: randomBytes(32), instanceId: randomBytes(16) },
    hostDid: hexToBytes(bodyOf(mallory.did)),
    inviteWindow: {
      inviteId: randomBytes(16),
      inviter: { did: mallory.did, deviceId: randomBytes(16) },
      inviteeDids: [ben.did],
      startedAtMs: BigInt(now),
      deadlineMs: BigInt(now + 60_000),
      acceptUntilMs: BigInt(now + 65_000),
    },
  };
  await mallory.phone.callWith(ben.did, 'audio', invitation);
  await mallory.phone.inviteWith(ben.did, 'audio', invitation);
  for (const device of [older, newer]) {
    const hasRefused = async () =>
      (await device.diagnostics()).some(({ msg }) => msg === 'false meeting server');
    await expect.poll(hasRefused, SLOW).toBe(true);
  }
  expect(connections()).toBe(0);

  await ben.phone.leaveMeeting();
  const next = await mallory.phone.startMeeting(group);
  await mallory.phone.inviteToMeeting(ben.did);
  await expect.poll(newer.invitedTo, SLOW).toBe(next);
  expect(await newer.joinMeeting()).toBe(true);
});
