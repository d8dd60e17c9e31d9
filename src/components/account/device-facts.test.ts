import { expect, test } from 'vitest';
import { bytesToB64, hexToB64 } from '@/services/store/bytes';
import { deviceFacts, deviceName, lastSeenText } from './device-facts';

const NOW = 1_700_000_000_000;
const OWN = { deviceId: 'AB'.repeat(16), signerPub: '11'.repeat(32) };
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

test('lists the devices that still belong to the identity', () => {
  const other = { deviceId: bytesToB64(new Uint8Array(16)), signerPub: hexToB64('22'.repeat(32)) };
  const facts = deviceFacts(
    OWN,
    [
      { deviceId: hexToB64('ab'.repeat(16)) },
      { ...other, onlineUntil: String(NOW + 1), lastActiveAt: String(NOW) },
      { deviceId: hexToB64('cd'.repeat(16)), onlineUntil: String(NOW) },
      { ...other, revoked: true },
    ],
    NOW,
  );
  expect(facts).toMatchObject([
    { id: 'ab'.repeat(16), current: true, online: true, signerPub: OWN.signerPub },
    { current: false, online: true, lastMs: NOW, signerPub: '22'.repeat(32) },
    { current: false, online: false, lastMs: 0, signerPub: undefined },
  ]);
});

test.each<[age: number, text: string, n?: number]>([
  [-5, '最后在线 · 刚刚'],
  [MINUTE - 1, '最后在线 · 刚刚'],
  [MINUTE, '最后在线 · {n} 分钟前', 1],
  [HOUR - 1, '最后在线 · {n} 分钟前', 59],
  [HOUR, '最后在线 · {n} 小时前', 1],
  [DAY - 1, '最后在线 · {n} 小时前', 23],
  [DAY, '最后在线 · {n} 天前', 1],
  [NOW, '最后在线 · 未知'],
])('a device active %i ms ago: %s', (age, ...text) => {
  const device = { current: false, online: false, lastMs: NOW - age };
  expect(lastSeenText(device, NOW)).toEqual(text);
});

test.each([
  ['Android 14 · Pixel 8', { name: 'Pixel 8', system: 'Android 14' }],
  ['iPhone', { name: 'iPhone', system: undefined }],
  ['Android 14 · M2101 · samsung/build:14', { name: 'M2101', system: 'Android 14' }],
  ['a/b', { name: 'a/b', system: undefined }],
])('%s reads as %o', (label, name) => {
  expect(deviceName(label)).toEqual(name);
});
