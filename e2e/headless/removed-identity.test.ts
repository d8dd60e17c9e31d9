import { expect } from 'vitest';
import { bodyOf } from '@/lib/did';
import { WAIT_MS } from '../../test/patience.ts';
import { test } from '../kit.ts';
import { join } from './person.ts';

const SLOW = { timeout: 2 * WAIT_MS };

test.for(['removed', 'revoked'])(
  'an identity that is %s leaves nothing on the phone',
  async (end, { startPhone }) => {
    const [ann, ben] = await join(startPhone, `ann-${end}`, `ben-${end}`);
    const { phone } = ann;
    const before = await phone.keptNames();
    const did = await phone.create('apple', `${end}@example.com`);
    const { deviceId = '' } = (await phone.deviceSession()) ?? {};

    const hikers = await phone.makeGroup('Hikers', [ben.did]);
    await phone.announce(hikers, 'Bring water');
    const cabin = await phone.makePrivateGroup('Cabin');
    await ben.phone.joinGroup(await phone.inviteTo(cabin));
    await phone.write(cabin, 'Not a word');
    await ben.phone.sendVoiceNote(did, 2000);
    await ben.phone.sendFile(did, 'map.pdf', 2000);
    await expect.poll(() => phone.talk(ben.did), SLOW).toHaveLength(2);
    for (const { id } of await phone.talk(ben.did)) await phone.fetchMedia(ben.did, id);
    await phone.call(ben.did);
    await expect.poll(async () => (await ben.phone.ownCall()).phase, SLOW).toBe('ringing');
    await phone.setAppState('background');
    await ben.phone.write(did, 'Hello?');
    await expect.poll(async () => (await phone.notifications()).titles, SLOW).toHaveLength(1);

    if (end === 'removed') expect(await phone.removeIdentity(did)).toBe('ok');
    else await phone.revoke();
    expect(await phone.auth()).toMatchObject({ did: ann.did });
    await expect.poll(async () => (await ben.phone.ownCall()).phase, SLOW).toBe('idle');
    await expect.poll(phone.notifications, SLOW).toEqual({ titles: [], badge: 0 });
    const after = await phone.keptNames();
    expect(after.files).toEqual(before.files);
    const traces = [did, ben.did, hikers, cabin].map(bodyOf).concat(deviceId);
    const isTrace = (name: string) => traces.some((trace) => name.includes(trace));
    expect([...after.settings, ...after.secrets].filter(isTrace)).toEqual([]);
    const talks = after.settings.filter((name) => /^(chat\.hlc|push\.(bind|devtag))/.test(name));
    expect(talks).toEqual([]);
    const isOfIt = (entry: object) => JSON.stringify(entry).includes(bodyOf(did).slice(0, 8));
    expect((await phone.diagnostics()).filter(isOfIt)).toEqual([]);
  },
);
