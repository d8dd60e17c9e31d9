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
import { join, type Person } from './person.ts';

/**
 * An attacker's media server. It counts connections, because each would bring it a signed request
 * to join, with which it could enter the real meeting.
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

/** What the attacker sends to a person, to lure them to the false server of a real meeting. */
function falseInvitation(
  meetingId: string,
  { connections: _, ...server }: Awaited<ReturnType<typeof startFalseServer>>,
  attacker: Person,
  victim: Person,
) {
  const now = Date.now();
  return {
    ...{ ...server, meetingId, sfuPeerId: 'x', generation: 0 },
    ...{ mms: randomBytes(32), instanceId: randomBytes(16) },
    hostDid: hexToBytes(bodyOf(attacker.did)),
    inviteWindow: {
      inviteId: randomBytes(16),
      inviter: { did: attacker.did, deviceId: randomBytes(16) },
      inviteeDids: [victim.did],
      startedAtMs: BigInt(now),
      deadlineMs: BigInt(now + 60_000),
      acceptUntilMs: BigInt(now + 65_000),
    },
  };
}

test('no device of a host signs a way into the meeting for the server of a participant', async ({
  startPhone,
}) => {
  const server = await startFalseServer();
  const [ben, mallory] = await join(startPhone, 'ben', 'mallory');
  const older = await startPhone('older');
  await older.recover('google', 'ben@example.com');
  const group = await ben.phone.makeGroup('Board', [mallory.did]);
  const meetingId = await ben.phone.startMeeting(group);
  const newer = await startPhone('newer');
  await newer.recover('google', 'ben@example.com');

  const invitation = falseInvitation(meetingId, server, mallory, ben);
  await mallory.phone.callWith(ben.did, 'audio', invitation);
  await mallory.phone.inviteWith(ben.did, 'audio', invitation);
  for (const device of [older, newer]) {
    const hasRefused = async () =>
      (await device.diagnostics()).some(({ msg }) => msg === 'false meeting server');
    await expect.poll(hasRefused, SLOW).toBe(true);
  }
  expect(server.connections()).toBe(0);

  await ben.phone.leaveMeeting();
  const next = await mallory.phone.startMeeting(group);
  await mallory.phone.inviteToMeeting(ben.did);
  await expect.poll(newer.invitedTo, SLOW).toBe(next);
  expect(await newer.joinMeeting()).toBe(true);
});

test('a false server that does not answer holds up no invitation to the true one', async ({
  startPhone,
}) => {
  const server = await startFalseServer();
  const [ivy, max, joe] = await join(startPhone, 'ivy', 'max', 'joe');
  const group = await ivy.phone.makeGroup('Board', [max.did, joe.did]);
  const meetingId = await ivy.phone.startMeeting(group);
  const invitation = falseInvitation(meetingId, server, max, joe);
  await max.phone.inviteWith(joe.did, 'audio', invitation);
  await expect.poll(server.connections, SLOW).toBe(1);
  await ivy.phone.inviteToMeeting(joe.did);
  await expect.poll(joe.phone.invitedTo, SLOW).toBe(meetingId);
  expect(await joe.phone.joinMeeting()).toBe(true);
});
