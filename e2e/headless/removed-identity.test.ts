import { bytesToHex } from '@noble/hashes/utils.js';
import { expect } from 'vitest';
import { bodyOf } from '@/lib/did';
import { directSessionId, groupSessionId } from '@/services/account/conv-prefs/conv-session-id';
import { WAIT_MS } from '../../test/patience.ts';
import { test } from '../kit.ts';
import { join } from './person.ts';

const SLOW = { timeout: 2 * WAIT_MS };
const SAID = ['Hikers', 'Bring water', 'Cabin', 'Not a word', 'map.pdf', 'Hello?'];

test.for(['removed', 'revoked', 'removed while another is in use', 'removed as the app closes'])(
  'an identity that is %s leaves nothing on the phone, and others keep what is theirs',
  async (end, { startPhone }) => {
    const people = ['ann', 'ben', 'cat'].map((name) => `${name} ${end}`.replaceAll(' ', '-'));
    const [ann, ben, cat] = await join(startPhone, ...(people as [string, string, string]));
    const { phone } = ann;
    await phone.keepLog();
    await cat.phone.sendFile(ann.did, 'plan.pdf', 2000);
    await expect.poll(() => phone.talk(cat.did), SLOW).toHaveLength(1);
    const [plan] = await phone.talk(cat.did);
    await phone.fetchMedia(cat.did, plan?.id ?? '');
    const den = await phone.makePrivateGroup('Den');
    await cat.phone.joinGroup(await phone.inviteTo(den));
    await phone.write(den, 'Ours');
    await cat.phone.received(den, 'Ours');
    const lasting = async () =>
      Object.keys(await phone.kept()).filter((place) => LASTING.test(place));
    await expect.poll(lasting, SLOW).toContainEqual(expect.stringContaining('devtag'));
    const before = await lasting();

    const did = await phone.create('apple', `${people[0]}@example.com`);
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

    const names = [
      ...[did, ben.did, hikers, cabin].map(bodyOf),
      ...[directSessionId(did, ben.did), groupSessionId(hikers), groupSessionId(cabin)],
      ...hexIn([
        ...[await phone.deviceSession(), await ben.phone.deviceSession()],
        ...[await phone.groupSecrets(hikers), await phone.groupSecrets(cabin)],
        (await ben.phone.groupSecrets(cabin)).identity,
      ]),
    ];
    const traces = [...SAID, ...names.flatMap(waysToWrite)];
    const tracesIn = (kept: Record<string, string>) =>
      Object.entries(kept).filter((entry) =>
        traces.some((trace) => entry.some((text) => text.includes(trace))),
      );
    expect(tracesIn(await phone.kept()).length).toBeGreaterThan(50);

    if (end.startsWith('removed ')) await phone.switchIdentity(ann.did);
    if (end === 'revoked') await phone.revoke();
    else if (end.endsWith('closes')) {
      await phone.stopAtWrite(10, bodyOf(did));
      void phone.removeIdentity(did);
      await phone.ended;
      await phone.start();
      await phone.keepLog();
      await phone.finishCleanups();
    } else expect(await phone.removeIdentity(did)).toBe('ok');
    expect(await phone.auth()).toMatchObject({ did: ann.did });
    await expect.poll(async () => (await ben.phone.ownCall()).phase, SLOW).toBe('idle');
    // The badge counts Cat's file, which Ann hasn't read yet.
    await expect.poll(phone.notifications, SLOW).toEqual({ titles: [], badge: 1 });
    const after = await phone.kept();
    expect(tracesIn(after)).toEqual([]);
    // The diagnostic log names people by the first digits of their DID.
    const isOfIt = (entry: object) => JSON.stringify(entry).includes(bodyOf(did).slice(0, 8));
    expect((await phone.diagnostics()).filter(isOfIt)).toEqual([]);

    expect(before.filter((place) => !(place in after))).toEqual([]);
    await phone.setAppState('active');
    await phone.write(den, 'Still ours');
    await cat.phone.received(den, 'Still ours');
    expect(await phone.talk(cat.did)).toMatchObject([{ id: plan?.id }]);
  },
);

/**
 * Finds the storage entries for keys, files and the tags by which private groups identify this
 * phone. Removing one identity must keep those of the other. Some other entries may go, because the
 * app writes them anew.
 */
const LASTING = /^secret |\/files-v1\/|devtag/;

function hexIn(value: unknown): string[] {
  if (value instanceof Uint8Array) return [bytesToHex(value)];
  if (typeof value === 'string') return /^[0-9a-f]{32,}$/.test(value) ? [value] : [];
  return Object.values(Object(value)).flatMap(hexIn);
}

/** The encodings in which an id could be stored, as text or as bytes. */
function waysToWrite(hex: string): string[] {
  const bytes = Buffer.from(hex, 'hex');
  const base64 = bytes.toString('base64').replace(/=+$/, '');
  return [hex, base64, bytes.toString('base64url'), bytes.toString('latin1')];
}
