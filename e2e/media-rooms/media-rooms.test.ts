import { Socket } from 'node:dgram';
import { once } from 'node:events';
import type { Page } from 'playwright';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { listenOnLoopback } from '../../localnet/loopback.ts';
import { createMediaRooms } from '../../localnet/media-rooms/server.ts';
import { createTickets, type Rights, type Tickets } from '../../localnet/media-rooms/tickets.ts';
import { browserPages, DECODING } from './browser-pages.ts';
import type {} from './test-page.ts';

const ROOM = 'room';
const EVERYBODY = ['ann', 'bob', 'cat', 'dan', 'eve'];
const ALL = { canPublish: true, canSubscribe: true };
const NONE = { canPublish: false, canSubscribe: false };
const TICKET = { ...ALL, room: ROOM, identity: 'ann' };

const openPage = browserPages('test-page.ts');
/** Lets the package for calls take the browser for Safari, where it goes ways of its own. */
const openSafari = () =>
  openPage((page) =>
    page.addInitScript(() => {
      const value = 'Mozilla/5.0 (Macintosh) AppleWebKit/605.1.15 Version/18.6 Safari/605.1.15';
      Object.defineProperty(navigator, 'userAgent', { value });
    }),
  );

interface Person {
  identity: string;
  page: Page;
}

interface Joining {
  rights?: Rights;
  secret?: string;
  autoSubscribe?: boolean;
  publishes?: boolean;
  hasLargeCamera?: boolean;
}

async function setUp() {
  const onPresence = vi.fn();
  const tickets = createTickets(Date.now);
  const rooms = createMediaRooms({ tickets, onPresence });
  const http = await listenOnLoopback((_, response) => response.end(), 0, rooms.upgrade);
  const url = `ws://127.0.0.1:${http.port}`;
  onTestFinished(http.stop);

  async function connect(person: Person, joining: Joining = {}) {
    const { identity, page } = person;
    const { rights = ALL, secret = 'first', autoSubscribe = true } = joining;
    const jwt = tickets.write({ ...rights, room: ROOM, identity }, Date.now() + 600_000);
    await page.evaluate((name) => device.prepare(name), identity);
    await setKeys(person, secret, 0);
    await page.evaluate(({ url, jwt, ...options }) => device.room().connect(url, jwt, options), {
      url,
      jwt,
      autoSubscribe,
    });
    if (joining.publishes ?? rights.canPublish) {
      await page.evaluate((isLarge) => device.publish(isLarge), joining.hasLargeCamera);
    }
    return person;
  }

  async function join(identity: string, joining: Joining = {}): Promise<Person> {
    return connect({ identity, page: await openPage() }, joining);
  }

  return { rooms, tickets, url, onPresence, connect, join };
}

test('two hear and see each other, also after one has left and come back', async () => {
  const { rooms, onPresence, connect, join } = await setUp();
  const [ann, bob] = await Promise.all([
    join('ann', { hasLargeCamera: true }),
    connect({ identity: 'bob', page: await openSafari() }),
  ]);
  await allReceive([ann, bob]);
  await expect.poll(() => eventsOf(ann)).toContain('bob speaks');
  expect(await ann.page.evaluate(() => device.peerConnection()?.connectionState)).toBe('connected');

  await bob.page.evaluate(() => device.leave());
  await expect.poll(() => viewOf(ann)).toEqual({});
  await expect.poll(() => bob.page.workers()).toEqual([]);
  expect(rooms.identitiesIn(ROOM)).toEqual(['ann']);
  expect(onPresence).toHaveBeenLastCalledWith(ROOM, 'bob', false);

  await connect(bob);
  await allReceive([ann, bob]);
  expect(onPresence).toHaveBeenLastCalledWith(ROOM, 'bob', true);
});

test('four receive each other, and a fifth, who needs more sections, receives them', async () => {
  const { connect, join } = await setUp();
  const four = await Promise.all(EVERYBODY.slice(0, 4).map((identity) => join(identity)));
  await allReceive(four);
  // To Eve, all packets are like those that arrive before the answer that describes them.
  const page = await openPage(hideSources);
  const eve = await connect({ identity: 'eve', page }, { publishes: false });
  await Promise.all(four.map((sender) => receives(eve, sender)));
});

test('packets that are lost on the way come again', async () => {
  const { join } = await setUp();
  const [ann, bob] = await Promise.all([join('ann'), join('bob', { publishes: false })]);
  await receives(bob, ann);

  const { send } = Socket.prototype;
  let sent = 0;
  const losing = vi.spyOn(Socket.prototype, 'send').mockImplementation(function (
    this: Socket,
    ...packet
  ) {
    sent += 1;
    if (sent % 10 > 0) send.apply(this, packet);
  });
  const missing = async () => {
    const { missingPackets, askedAgain } = await bob.page.evaluate(() =>
      device.receivedFrom('ann'),
    );
    return { missingPackets, askedAgain: askedAgain > 1 };
  };
  await expect.poll(missing).toMatchObject({ askedAgain: true });
  losing.mockRestore();
  await expect.poll(missing).toEqual({ missingPackets: 0, askedAgain: true });
});

test('only the right key decodes, and a new one takes over', async () => {
  const { join } = await setUp();
  const [ann, bob, cat] = await Promise.all([
    join('ann'),
    join('bob', { publishes: false }),
    join('cat', { publishes: false, secret: 'wrong' }),
  ]);
  await receives(bob, ann);
  expect(await decodedOfNextPackets(cat, ann)).toEqual({ pictures: 0, sound: 0 });

  // Key index 17 is beyond the end of the key ring, so the key takes a place at the front. Bob and
  // Cat get it later than Ann.
  await setKeys(ann, 'second', 17);
  await expect.poll(() => decodedOfNextPackets(bob, ann)).toMatchObject({ pictures: 0 });
  await Promise.all([setKeys(bob, 'second', 17), setKeys(cat, 'second', 17)]);
  await Promise.all([receives(bob, ann), receives(cat, ann)]);

  // Frames that can't be decrypted must not end the decryption of those that can.
  await setKeys(ann, 'wrong', 17);
  await expect.poll(() => decodedOfNextPackets(bob, ann)).toEqual({ pictures: 0, sound: 0 });
  await setKeys(ann, 'second', 17);
  await receives(bob, ann);
});

test('if the encryption cannot be set up, nothing is sent', async () => {
  const { join } = await setUp();
  // Without a name, the package for calls finds no key.
  await expect(join('')).rejects.toThrow('The encryption could not be set up');
});

test('tracks come when they are asked for, and a camera can pause or go', async () => {
  const { join } = await setUp();
  const [ann, bob] = await Promise.all([
    join('ann', { hasLargeCamera: true }),
    join('bob', { autoSubscribe: false }),
  ]);
  const subscribe = (source: string, wanted: boolean) =>
    bob.page.evaluate(
      ({ source, wanted }) => device.publicationOf('ann', source)?.setSubscribed(wanted),
      { source, wanted },
    );
  const turnCamera = (on: boolean) => ann.page.evaluate((on) => device.turnCamera(on), on);
  const bobHas = (ann: object) => expect.poll(() => viewOf(bob)).toEqual({ ann });

  await receives(ann, bob);
  await bobHas({ microphone: 'offered', camera: 'offered' });
  await Promise.all([subscribe('microphone', true), subscribe('camera', true)]);
  await receives(bob, ann);

  await subscribe('camera', false);
  await bobHas({ microphone: 'received', camera: 'offered' });
  await subscribe('camera', true);
  await receives(bob, ann);

  await turnCamera(false);
  await bobHas({ microphone: 'received', camera: 'muted' });
  await turnCamera(true);
  await receives(bob, ann);

  await ann.page.evaluate(() => device.unpublishCamera());
  await bobHas({ microphone: 'received' });
  await turnCamera(true);
  await bobHas({ microphone: 'received', camera: 'offered' });
  await subscribe('camera', true);
  await receives(bob, ann);
});

test('rights come and go in the room, and outlast a lost socket', async () => {
  const { rooms, join } = await setUp();
  const [ann, bob] = await Promise.all([join('ann'), join('bob', { rights: NONE })]);
  const grant = async () => {
    rooms.setRights(ROOM, 'bob', ALL);
    await bob.page.waitForFunction(() => device.room().localParticipant.permissions?.canPublish);
    await bob.page.evaluate(() => device.publish());
    await allReceive([ann, bob]);
  };
  // Bob isn't allowed to receive anything. He joined before Cat, so if the server sent him Ann's
  // media, he would have them by the time Cat does.
  await receives(await join('cat', { publishes: false }), ann);
  rooms.remove(ROOM, 'cat');
  await expect
    .poll(() => viewOf(bob))
    .toEqual({ ann: { microphone: 'offered', camera: 'offered' } });
  await grant();

  rooms.cutOff(ROOM, 'bob');
  await expect.poll(async () => (await eventsOf(bob)).join()).toMatch(/,reconnecting,connected/);
  await allReceive([ann, bob]);

  rooms.setRights(ROOM, 'bob', { canPublish: false, canSubscribe: true });
  await expect.poll(() => viewOf(ann)).toEqual({ bob: {} });
  await receives(bob, ann);
  await grant();
});

test('who has to go is told why', async () => {
  const { rooms, join } = await setUp();
  const listen = (identity: string) => join(identity, { publishes: false });
  const [ann, bob] = await Promise.all([listen('ann'), listen('bob')]);

  rooms.remove(ROOM, 'bob');
  await expect.poll(() => eventsOf(bob)).toContain('PARTICIPANT_REMOVED');
  const annAgain = await listen('ann');
  await expect.poll(() => eventsOf(ann)).toContain('DUPLICATE_IDENTITY');
  expect(rooms.identitiesIn(ROOM)).toEqual(['ann']);
  rooms.closeRoom(ROOM);
  await expect.poll(() => eventsOf(annAgain)).toContain('ROOM_DELETED');
  expect(rooms.identitiesIn(ROOM)).toEqual([]);
});

test('a bare socket with a ticket is in the room until it sends nonsense', async () => {
  const { rooms, tickets, url } = await setUp();
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  const socket = socketTo(url, tickets.write(TICKET, Date.now() + 600_000));
  await once(socket, 'message');
  expect(rooms.identitiesIn(ROOM)).toEqual(['ann']);
  socket.send(Buffer.of(0xff));
  await once(socket, 'close');
  expect(rooms.identitiesIn(ROOM)).toEqual([]);
});

test.each<[string, (write: Tickets['write']) => string]>([
  ['is missing', () => ''],
  ['has expired', (write) => write(TICKET, Date.now() - 1)],
  [
    'has the signature of another',
    (write) => {
      const later = Date.now() + 600_000;
      const [, , signature] = write({ ...TICKET, ...NONE }, later).split('.');
      return write(TICKET, later).replace(/[^.]+$/, `${signature}`);
    },
  ],
])('a ticket that %s is refused', async (_, ticketFrom) => {
  const { tickets, url } = await setUp();
  await expect(once(socketTo(url, ticketFrom(tickets.write)), 'open')).rejects.toThrow('401');
});

const socketTo = (url: string, jwt: string) => new WebSocket(`${url}/rtc/v1?access_token=${jwt}`);

/** Keeps from the page which source of packets belongs to which section of the answer. */
const hideSources = (page: Page) =>
  page.addInitScript(() => {
    const connection = RTCPeerConnection.prototype;
    const { setRemoteDescription } = connection;
    connection.setRemoteDescription = function ({ type, sdp }: RTCSessionDescriptionInit) {
      const known = { type, sdp: sdp?.replace(/^a=ssrc:.*\r\n/gm, '') };
      return Reflect.apply(setRemoteDescription, this, [known]);
    };
  });

const eventsOf = ({ page }: Person) => page.evaluate(() => device.events);
const viewOf = ({ page }: Person) => page.evaluate(() => device.view());

const setKeys = ({ page }: Person, secret: string, keyIndex: number) =>
  page.evaluate((all) => device.setKeys(...all), [EVERYBODY, secret, keyIndex] as const);

/**
 * Waits until the first person has received new sound and video from the second, and returns how
 * much of it was decoded.
 */
async function decodedOfNextPackets({ page }: Person, { identity }: Person) {
  const read = () => page.evaluate((identity) => device.receivedFrom(identity), identity);
  const before = await read();
  let after = before;
  await expect
    .poll(async () => {
      after = await read();
      return Math.min(
        after.videoPackets - before.videoPackets,
        after.audioPackets - before.audioPackets,
      );
    })
    .toBeGreaterThan(50);
  return { pictures: after.pictures - before.pictures, sound: after.sound - before.sound };
}

/** Waits until sound and video keep being decoded, because a video could stop after one frame. */
async function receives({ page }: Person, { identity }: Person) {
  const read = () => page.evaluate((identity) => device.receivedFrom(identity), identity);
  let least = await read();
  await expect
    .poll(async () => {
      const { pictures, sound } = await read();
      // The counts of decoded pictures and sound start again at zero when the page subscribes to
      // the member's tracks anew, so they are compared with the lowest ones so far.
      least = {
        ...least,
        pictures: Math.min(least.pictures, pictures),
        sound: Math.min(least.sound, sound),
      };
      return { sees: pictures > least.pictures + 10, hears: sound > least.sound + 0.01 };
    }, DECODING)
    .toEqual({ sees: true, hears: true });
}

const allReceive = (people: Person[]) =>
  Promise.all(
    people.flatMap((one) => people.map((other) => one !== other && receives(one, other))),
  );
