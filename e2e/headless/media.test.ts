import { expect } from 'vitest';
import { WAIT_MS } from '../../test/patience.ts';
import { test } from '../kit.ts';
import { expectKnown } from './newcomers.ts';
import { join, type Person } from './person.ts';

const KIB = 1024;
const MIB = 1024 * KIB;
const SLOW = { timeout: 2 * WAIT_MS };

/**
 * Downloads all media of the chat with `from` to the person's phone. Returns each message's kind
 * and the digests of its files.
 */
async function mediaOn({ phone }: Person, from: string) {
  const messages = (await phone.talk(from)).filter(({ text }) => text.startsWith('\0\0media:'));
  return Promise.all(
    messages.map(async ({ id, text }) => {
      const { mediaType, caption, name } = JSON.parse(text.slice(8));
      return { mediaType, caption, name, files: await phone.fetchMedia(from, id) };
    }),
  );
}

test('media of every kind arrive as they were sent, in the order of their choice', async ({
  startPhone,
}) => {
  const [ann, ben] = await join(startPhone, 'ann', 'ben');
  const album: [string, number][] = [
    ['a.jpg', 300 * KIB],
    ['b.mp4', 9 * MIB],
    ['c.png', KIB],
  ];
  const sent = [
    await ann.phone.sendAlbum(ben.did, [['photo.jpg', 200 * KIB]], 'the lake'),
    await ann.phone.sendAlbum(ben.did, album, 'all of it'),
    await ann.phone.sendAlbum(ben.did, [['video.mp4', MIB]]),
    await ann.phone.sendFile(ben.did, '报告.pdf', 20 * MIB),
    await ann.phone.sendVoiceNote(ben.did, 20 * KIB),
  ];
  expect(sent).toEqual(sent.map(() => ({ ok: true })));
  await ann.phone.write(ben.did, 'that was all');
  const digest = (file: string, size: number) => ann.phone.digestOfFile(file, size);
  const photo = { mediaType: 'image', caption: 'the lake' };
  const expected = [
    { ...photo, files: [await digest('photo.jpg', 200 * KIB)] },
    {
      ...{ mediaType: 'image', caption: 'all of it' },
      files: await Promise.all(album.map(([name, size]) => digest(name, size))),
    },
    { mediaType: 'video', files: [await digest('video.mp4', MIB)] },
    { mediaType: 'file', name: '报告.pdf', files: [await digest('报告.pdf', 20 * MIB)] },
    { mediaType: 'voice', files: [await digest('note.m4a', 20 * KIB)] },
  ];
  await expect.poll(() => ben.phone.talk(ann.did), SLOW).toHaveLength(6);
  expect(await mediaOn(ben, ann.did)).toEqual(expected);
  const textsOf = async (person: Person, peer: Person) =>
    (await person.phone.talk(peer.did)).map(({ text }) => text);
  expect(await textsOf(ben, ann)).toEqual(await textsOf(ann, ben));
  expect((await textsOf(ben, ann)).at(-1)).toBe('that was all');
  // The sender's copies are deleted after sending, except for a video that was sent alone, which
  // the sender can still play.
  expect(await ann.phone.copiesToSend()).toEqual([expect.stringMatching(/\.mp4$/)]);
  const tooLarge = { ok: false, reason: 'too-large', maxBytes: 25 * MIB };
  expect(await ann.phone.sendAlbum(ben.did, [['huge.jpg', 25 * MIB + 1]])).toEqual(tooLarge);
});

test('groups of both kinds get media too', async ({ startPhone }) => {
  const [cat, dan] = await join(startPhone, 'cat', 'dan');
  const group = await cat.phone.makeGroup('Walks', [dan.did]);
  const masks = await cat.phone.makePrivateGroup('Masks');
  await dan.phone.joinGroup(await cat.phone.inviteTo(masks));
  await expectKnown(cat.phone, masks, 1);
  for (const id of [group, masks]) {
    await cat.phone.sendAlbum(
      id,
      [
        ['lake.jpg', KIB],
        ['hill.jpg', KIB],
      ],
      'today',
    );
    await cat.phone.sendFile(id, 'map.pdf', KIB);
    const files = await Promise.all(
      ['lake.jpg', 'hill.jpg', 'map.pdf'].map((name) => cat.phone.digestOfFile(name, KIB)),
    );
    const expected = [
      { mediaType: 'image', caption: 'today', files: files.slice(0, 2) },
      { mediaType: 'file', name: 'map.pdf', files: files.slice(2) },
    ];
    await expect.poll(() => mediaOn(dan, id), SLOW).toEqual(expected);
    const statuses = async () =>
      (await cat.phone.talk(id)).filter(({ status }) => status === 'sending');
    await expect.poll(statuses, SLOW).toEqual([]);
  }
});

test('what a killed phone or a broken connection stopped is sent again', async ({
  network,
  startPhone,
}) => {
  const [eve, fay] = await join(startPhone, 'eve', 'fay');
  const size = 64 * MIB;
  const newest = async () => (await eve.phone.talk(fay.did)).at(-1);
  const failsWith = (error: RegExp) =>
    expect
      .poll(newest, SLOW)
      .toMatchObject({ status: 'failed', error: expect.stringMatching(error) });
  const sendAgain = async () => {
    for (const { id } of await eve.phone.talk(fay.did)) await eve.phone.resend(fay.did, id);
  };

  await eve.phone.sendFile(fay.did, 'film.mkv', size);
  await eve.phone.uploaded(fay.did, 0.3);
  await eve.phone.stop();
  await eve.phone.start();
  await failsWith(/^上次未发送完成/);

  await sendAgain();
  await eve.phone.uploaded(fay.did, 0.3);
  const bringBack = await network.takeAway('servers');
  await failsWith(/^上传失败/);
  await eve.phone.sendVoiceNote(fay.did, KIB);
  await failsWith(/^上传失败/);
  await eve.phone.stop();
  await bringBack();
  await eve.phone.start();
  await sendAgain();
  const statuses = async () => (await eve.phone.talk(fay.did)).map(({ status }) => status);
  await expect.poll(statuses, SLOW).toEqual(['delivered', 'delivered']);
  const film = [await eve.phone.digestOfFile('film.mkv', size)];
  expect(await mediaOn(fay, eve.did)).toEqual([
    { mediaType: 'file', name: 'film.mkv', files: film },
    { mediaType: 'voice', files: [await eve.phone.digestOfFile('note.m4a', KIB)] },
  ]);
  expect(await eve.phone.copiesToSend()).toEqual([]);
});

test('deleting a message stops its upload, and nothing of it stays', async ({ startPhone }) => {
  const [gus, hal] = await join(startPhone, 'gus', 'hal');
  await gus.phone.sendFile(hal.did, 'film.mkv', 64 * MIB);
  await gus.phone.uploaded(hal.did, 0.2);
  const [message] = await gus.phone.talk(hal.did);
  await gus.phone.deleteText(hal.did, message?.text ?? '');
  await expect.poll(() => gus.phone.copiesToSend(), SLOW).toEqual([]);
  await gus.phone.write(hal.did, 'never mind');
  await expect.poll(() => hal.phone.talk(gus.did), SLOW).toMatchObject([{ text: 'never mind' }]);
});

test('a film that was overtaken by a text is still new when it comes', async ({ startPhone }) => {
  const [ida, jon] = await join(startPhone, 'ida', 'jon');
  await ida.phone.sendFile(jon.did, 'film.mkv', 64 * MIB);
  await ida.phone.uploaded(jon.did, 0.1);
  await ida.phone.write(jon.did, 'look at this');
  await jon.phone.received(ida.did, 'look at this');
  await jon.phone.open(ida.did);
  await jon.phone.open('');
  await expect.poll(() => jon.phone.talk(ida.did), SLOW).toHaveLength(2);
  expect((await jon.phone.talk(ida.did)).at(-1)?.text).toBe('look at this');
  expect(await jon.phone.unread(ida.did)).toBe(1);
});
