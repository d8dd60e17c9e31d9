import { hexToBytes } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import type { SealedEnvelope } from '@/services/crypto';
import { decodeBundle, encodeBundle, type Wrap } from '@/services/wire/relay-codec';
import { helloFromInit, initFromHello } from './hello-params';
import * as bundles from './wire-bundle';

const THIS = 'aa'.repeat(16);
const OTHER = 'bb'.repeat(16);
const DID = `did:zq:${'0f'.repeat(16)}`;
const key = (byte: string) => byte.repeat(32);
const bytes = (...values: number[]) => Uint8Array.from(values);

const sealed: SealedEnvelope = {
  senderId: DID,
  body: bytes(1),
  bodyNonce: bytes(2),
  wraps: [
    { header: { dhPub: key('11'), pn: 4_294_967_295, n: 0 }, ct: bytes(3) },
    { header: { dhPub: key('22'), pn: 0, n: 4_294_967_295 }, ct: bytes() },
    { header: { dhPub: key('33'), pn: 1, n: 2 }, ct: bytes(5) },
  ],
  sigSigner: bytes(6),
  grant: { signerPub: key('44'), did: DID, sigAcctIK: key('55') },
};
const init = { ikPub: key('66'), ekPub: key('77'), opkPub: key('88') };

test('an envelope arrives as it was sealed, the own wrap first', () => {
  const sent = bundles.sdkBundleToWire(sealed, [
    { deviceId: hexToBytes(OTHER) },
    { deviceId: hexToBytes(THIS), init },
  ]);
  const received = decodeBundle(encodeBundle(sent));
  const [, own, untagged] = sealed.wraps;
  expect(bundles.wireBundleToSdk(received, THIS)).toEqual({ ...sealed, wraps: [own, untagged] });
  expect(bundles.wireBundleToSdk(received)).toEqual(sealed);
  expect(bundles.findWrapHello(received, THIS)).toEqual(helloFromInit(init));
  expect(bundles.findWrapHello(received, OTHER)).toBeUndefined();
  expect(bundles.drHeaderForDevice(received, THIS)).toEqual(own?.header);
  expect(() => bundles.wireBundleToSdk({ ...received, grant: undefined })).toThrow(
    'wire bundle 缺 grant',
  );
});

test('a handshake keeps its keys', () => {
  expect(initFromHello(helloFromInit(init))).toEqual(init);
  expect(initFromHello(helloFromInit({ ...init, opkPub: null })).opkPub).toBeNull();
  expect(initFromHello({ opk: bytes() })).toEqual({ ikPub: '', ekPub: '', opkPub: null });
});

const wrap = (device: string, length = 40): Wrap => ({
  ...(device && { tag: hexToBytes(device) }),
  wrap: new Uint8Array(length),
});

test.each([
  { name: 'for this device', wraps: [wrap(OTHER), wrap(THIS)], order: [1], index: 1, not: false },
  { name: 'for others', wraps: [wrap(OTHER), wrap(OTHER)], order: [0, 1], index: -1, not: true },
  {
    name: 'for nobody in particular',
    wraps: [wrap(''), { ...wrap(''), tag: bytes() }],
    order: [0, 1],
    index: -1,
    not: false,
  },
  {
    name: 'of every kind',
    wraps: [wrap(OTHER), wrap(''), wrap(THIS), wrap('')],
    order: [2, 1, 3],
    index: 2,
    not: false,
  },
])('wraps $name', ({ wraps, order, index, not }) => {
  const device = THIS.toUpperCase();
  expect(bundles.orderWrapsForDevice(wraps, device)).toEqual(order.map((place) => wraps[place]));
  expect(bundles.wrapIndexForDevice({ wraps }, device)).toBe(index);
  expect(bundles.hasWrapForDevice({ wraps }, device)).toBe(index >= 0);
  expect(bundles.messageNotForDevice({ wraps }, device)).toBe(not);
  expect(bundles.drHeaderForDevice({ wraps }, device) === null).toBe(not);
});

test('a wrap that is too short has no header, and never opens', () => {
  const bundle = { ...bundles.sdkBundleToWire(sealed), wraps: [wrap(THIS, 39)] };
  expect(bundles.drHeaderForDevice(bundle, THIS)).toBeNull();
  expect(bundles.wireBundleToSdk(bundle, THIS).wraps).toEqual([
    { header: { dhPub: key('00'), pn: 0, n: 0 }, ct: bytes() },
  ]);
  expect(bundles.hasWrapForDevice(undefined, THIS)).toBe(false);
  expect(bundles.drHeaderForDevice(undefined, THIS)).toBeNull();
});

test('a sender who adds wraps without end keeps nobody busy', () => {
  const wraps = Array.from({ length: 5000 }, () => wrap(THIS));
  const received = { ...bundles.sdkBundleToWire(sealed), wraps };
  expect(bundles.wireBundleToSdk(received, THIS).wraps.length).toBeLessThan(20);
});

test('messages of the own other devices are no echoes', () => {
  const message = { sender: bytes(1, 2), deviceId: bytes(3) };
  expect(bundles.isOwnEcho(message, bytes(1, 2), bytes(3))).toBe(true);
  expect(bundles.isOwnEcho(message, bytes(1, 2), bytes(4))).toBe(false);
  expect(bundles.isOwnEcho(message, bytes(1, 2), bytes())).toBe(true);
  expect(bundles.isOwnEcho(message, bytes(1), bytes(3))).toBe(false);
});
