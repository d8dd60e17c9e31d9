import { randomBytes } from 'node:crypto';
import type { Page } from 'playwright';
import { expect, onTestFinished } from 'vitest';
import { listenOnLoopback } from '../../localnet/loopback.ts';
import { createMediaRooms } from '../../localnet/media-rooms/server.ts';
import { createTickets } from '../../localnet/media-rooms/tickets.ts';
import { DECODING } from './browser-pages.ts';
import type {} from './call-page.ts';

const didOf = (digit: string): string => `did:zq:${digit.repeat(32)}`;

export const ANN = didOf('a');
export const BEN = didOf('b');
export const CAT = didOf('c');
/** Isn't one of the call's people, so nobody has a key for her. */
export const EVE = didOf('e');

/** Opens a media room for a call, until the test ends. */
export async function openCallRoom() {
  const tickets = createTickets(Date.now);
  const rooms = createMediaRooms({ tickets });
  const http = await listenOnLoopback((_, response) => response.end(), 0, rooms.upgrade);
  onTestFinished(http.stop);
  const meetingId = randomBytes(16).toString('base64url');
  const joining = {
    ...{ url: `ws://127.0.0.1:${http.port}`, meetingId, people: [ANN, BEN, CAT] },
    secret: [...randomBytes(32)],
  };

  return {
    rooms,
    meetingId,
    /**
     * Returns what a page needs to join the call as `identity`. `nameInRoom` is the name that the
     * server gives it, which differs only if the server lies.
     */
    joiningAs(identity: string, nameInRoom = identity) {
      const rights = { canPublish: true, canSubscribe: true, room: meetingId };
      const ticket = tickets.write({ ...rights, identity: nameInRoom }, Date.now() + 600_000);
      return { ...joining, identity, ticket };
    },
  };
}

/**
 * Checks whether somebody who has the call's keys sees the pictures of the member `name`. The room's
 * owner, who has none, must never see them.
 */
export async function expectSeen(
  name: string,
  isSeen: boolean,
  { friend, owner }: { friend: Page; owner: Page },
): Promise<void> {
  const tapped = () => owner.evaluate(() => call.tapped());
  const seen = async () => (await friend.evaluate((name) => call.received(name), name)).pictures;
  if (isSeen) await expect.poll(seen, DECODING).toBeGreaterThan(0);
  await expect.poll(async () => (await tapped()).packets, DECODING).toBeGreaterThan(400);
  // Of encrypted pictures, a decoder takes one in hundreds for a real one.
  expect((await tapped()).pictures).toBeLessThan(5);
  expect((await seen()) > 0).toBe(isSeen);
}
