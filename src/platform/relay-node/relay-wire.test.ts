import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import {
  FilterAction,
  FilterPush,
  FilterRequest,
  LegacyPush,
  Metadata,
  PushRequest,
  Reply,
} from './relay-wire';

// The hex was written by hand according to the protocols' schemas.
const MESSAGE = '0a02010212022f6250aab4aed8c7bfce972ff80101';
const pubsubTopic = '/a';
const message = {
  payload: Uint8Array.of(1, 2),
  contentTopic: '/b',
  timestamp: 1_700_000_000_123_456_789n,
  ephemeral: true,
};

test('writes what other implementations read', () => {
  const requestId = '1';
  const filter = { action: FilterAction.subscribe, pubsubTopic, contentTopics: ['/b', '/c'] };
  const records = {
    push: PushRequest.encode({ requestId, pubsubTopic, message }),
    legacyPush: LegacyPush.encode({ requestId, request: { pubsubTopic, message } }),
    filter: FilterRequest.encode({ requestId, ...filter }),
    metadata: Metadata.encode({ clusterId: 16, shards: [32, 1000] }),
  };
  expect(Object.entries(records).map(([name, record]) => [name, bytesToHex(record)])).toEqual([
    ['push', `0a0131a201022f61aa0115${MESSAGE}`],
    ['legacyPush', `0a0131121b0a022f611215${MESSAGE}`],
    ['filter', '0a0131100152022f615a022f625a022f63'],
    ['metadata', '0810102010e807'],
  ]);
});

test('reads what other implementations write, and passes over what it has no use for', () => {
  const push = hexToBytes(`0a1b${MESSAGE}1801ea01017812022f61`);
  expect(FilterPush.decode(push)).toEqual({ message, pubsubTopic });
  expect(Reply.decode(hexToBytes('0a013150a5035a026e6f6003'))).toEqual({
    requestId: '1',
    statusCode: 421,
    statusDesc: 'no',
  });
  expect(LegacyPush.decode(hexToBytes('0a01311a06080012026e6f')).response).toEqual({
    isSuccess: false,
    info: 'no',
  });
});

test('reads what is absent as zero, and refuses what is broken', () => {
  expect(Reply.decode(new Uint8Array())).toEqual({ requestId: '', statusCode: 0, statusDesc: '' });
  const whole = PushRequest.encode({ requestId: '1', pubsubTopic, message });
  expect(() => PushRequest.decode(whole.subarray(0, -1))).toThrow('cut short');
  expect(() => Reply.decode(Uint8Array.of(0x08, 0x01))).toThrow('a number in place of bytes');
});
