import type { Page } from 'playwright';
import { expect, test } from 'vitest';
import { browserPages } from './browser-pages.ts';
import type {} from './call-page.ts';
import { ANN, BEN, EVE, openCallRoom } from './call-room.ts';

const openPage = browserPages('call-page.ts');

test('two see and hear each other, a third without the key gets nothing, and the end turns all off', async () => {
  const { rooms, meetingId, joiningAs } = await openCallRoom();

  async function join(joining: Parameters<typeof call.join>[0]): Promise<Page> {
    // The network fails while the script of the encryption worker is fetched. The call has to fetch
    // it again, or it would connect without any sound.
    const page = await openPage((page) =>
      page.route('**/sfu-media.worker', (request) => request.abort(), { times: 1 }),
    );
    await page.evaluate((joining) => call.join(joining), joining);
    return page;
  }
  const talk = (page: Page, peer: string) =>
    page.evaluate(([id, peer]) => call.talk(id, peer), [meetingId, peer] as const);
  const receivedBy = (page: Page, peer: string) =>
    page.evaluate((peer) => call.received(peer), peer);

  const [ann, ben, eve] = await Promise.all([
    join(joiningAs(ANN)),
    join(joiningAs(BEN)),
    join({ ...joiningAs(EVE), secret: undefined }),
  ]);
  await Promise.all([talk(ann, BEN), talk(ben, ANN)]);
  for (const [page, peer] of [
    [ann, BEN],
    [ben, ANN],
  ] as const) {
    const { pictures, sound } = await receivedBy(page, peer);
    await expect
      .poll(async () => {
        const now = await receivedBy(page, peer);
        return { sees: now.pictures > pictures + 20, hears: now.sound > sound + 0.01 };
      })
      .toEqual({ sees: true, hears: true });
  }

  // Ann taps in the moment in which the room publishes her devices again after a lost connection.
  for (const isOn of [false, true]) {
    await ann.evaluate((next) => call.turnCameraOnReturn(...next), [meetingId, isOn] as const);
    rooms.cutOff(meetingId, ANN);
    await expect
      .poll(async () => ({
        seen: await ben.evaluate((peer) => call.devicesOf(peer), ANN),
        running: await ann.evaluate(() => call.devicesOn()),
      }))
      .toEqual({ seen: { audio: [true], video: [isOn] }, running: isOn ? 2 : 1 });
  }

  await expect.poll(async () => (await receivedBy(eve, ANN)).packets).toBeGreaterThan(100);
  expect(await receivedBy(eve, ANN)).toMatchObject({ pictures: 0, sound: 0 });

  // Ben's video comes back a moment after her own devices, and only then can she hide it.
  await expect.poll(async () => (await receivedBy(ann, BEN)).pictures).toBeGreaterThan(0);
  await ann.evaluate(() => call.hidePictures());
  let last = -1;
  await expect
    .poll(
      async () => {
        const before = last;
        last = (await receivedBy(ann, BEN)).pictures;
        return last - before;
      },
      { interval: 1000 },
    )
    .toBe(0);
  await ann.evaluate((peer) => call.recover(peer), BEN);

  expect(await ann.evaluate(() => call.devicesOn())).toBe(2);
  await ann.evaluate(() => call.client.disconnect());
  expect(await ann.evaluate(() => call.devicesOn())).toBe(0);

  // Ben hangs up while the camera is still starting.
  await ben.evaluate(async () => {
    await call.client.unpublishLocal('video');
    const starts = call.client.publishLocal('video').catch(() => {});
    await call.client.disconnect();
    await starts;
  });
  expect(await ben.evaluate(() => call.devicesOn())).toBe(0);

  // Ben hangs up while he is entering the room. His console must then contain only the app's own
  // lines, which begin with "[".
  const texts: string[] = [];
  ben.on('console', (message) => texts.push(message.text()));
  await ben.evaluate(() => {
    call.client.onConnectionState((state) => {
      if (state === 'connecting') void call.client.disconnect();
    });
  });
  const back = ben.evaluate((joining) => call.join(joining), joiningAs(BEN));
  await expect(back).rejects.toThrow('disconnect');
  expect(texts.filter((text) => !text.startsWith('['))).toEqual([]);
  await expect.poll(() => rooms.identitiesIn(meetingId)).toEqual([EVE]);
});
