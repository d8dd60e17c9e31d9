import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { Writer } from '@/services/wire/wire-io';
import * as notices from './account-sync';
import {
  type ContentEnvelope,
  decodeEnvelope,
  type EnvMedia,
  encodeEnvelope,
  fromEnvPreview,
  toEnvPreview,
} from './content-envelope';

const bytes = (...values: number[]) => Uint8Array.from(values);
const DEVICE = '0102030405060708090a0b0c0d0e0f10';

test.each<[string, ContentEnvelope]>([
  ['', { msgType: 0 }],
  ['2200', { msgType: 0, anchorMsgId: { senderDeviceId: bytes(), senderSeq: 0 } }],
  [
    `080f1202686922140a10${DEVICE}1007`,
    {
      msgType: 15,
      bodyInline: 'hi',
      anchorMsgId: { senderDeviceId: hexToBytes(DEVICE), senderSeq: 7 },
    },
  ],
])('"%s" is written and read', (hex, envelope) => {
  expect(bytesToHex(encodeEnvelope(envelope))).toBe(hex);
  expect(decodeEnvelope(hexToBytes(hex))).toEqual(envelope);
});

test('every field survives', () => {
  const thumb: EnvMedia = {
    ...{ ck: bytes(1), nonce: bytes(2), sha256: 'ab', size: 3, mediaType: 1 },
  };
  const envelope: ContentEnvelope = {
    msgType: 10,
    media: { ...thumb, name: 'ü', durationMs: 5, waveform: bytes(6), thumb },
    quote: { targetMsgId: bytes(1), senderDid: bytes(2), digest: 'd' },
    fwdOf: bytes(7),
    reaction: {
      ...{ targetMsgId: bytes(1), reactorDid: bytes(), emoji: '👋🏽', op: 2 },
      hlc: { physicalTime: 0, logicalCounter: 0 },
    },
    invite: { groupId: bytes(1), snapshotName: 'n', snapshotMemberCount: 2, ver: 3, link: 'l' },
    linkPreview: { url: 'u', image: { ck: bytes(1), nonce: bytes(2), sha256: 's', size: 4 } },
    translatedFrom: 'en',
    editedAt: 0,
  };
  expect(decodeEnvelope(encodeEnvelope(envelope))).toEqual(envelope);
});

test('a picture within a picture, again and again, is refused', () => {
  let media: Uint8Array = new Uint8Array();
  for (let depth = 0; depth < 5000; depth += 1) media = new Writer().bytes(9, media).finish();
  const envelope = new Writer().bytes(3, media).finish();
  expect(() => decodeEnvelope(envelope)).toThrow('records nested too deeply');
});

test('previews cross the border whole', () => {
  const image = { ck: 'AQ==', nonce: 'Ag==', sha256: 'ab', size: 3 };
  const preview = { url: 'https://a.example/', title: 'A', image, w: 4 };
  expect(toEnvPreview(preview).image).toEqual({ ...image, ck: bytes(1), nonce: bytes(2) });
  expect(fromEnvPreview(toEnvPreview({ ...preview, desc: '', h: 0 }))).toEqual(preview);

  const noImage = { ck: bytes(), nonce: bytes(), sha256: '', size: 0 };
  const hugeImage = { ck: bytes(1), nonce: bytes(2), sha256: 'ab', size: 2 ** 24 };
  for (const image of [noImage, hugeImage]) {
    expect(fromEnvPreview({ url: 'http://a', image })).toEqual({ url: 'http://a' });
  }
});

test.each(['', 'javascript:alert(1)'])('"%s" is no link to preview', (url) => {
  expect(fromEnvPreview({ url, title: 'Win' })).toBeUndefined();
});

test('notices name what the own devices fetch again', () => {
  expect(bytesToHex(notices.encodeBlockSyncNotice())).toBe('0a0101');
  expect(bytesToHex(notices.encodeMyGroupsSyncNotice())).toBe('0a0103');
  expect(notices.includesBlockSyncScope(notices.encodeBlockSyncNotice())).toBe(true);
  expect(notices.decodeAccountSyncScopes(hexToBytes('0a0204090805'))).toEqual([4, 9, 5]);
  expect(() => notices.decodeAccountSyncScopes(hexToBytes('0a0204'))).toThrow();
});
