import { expect, test } from 'vitest';
import { encodeMessage } from '@/services/wire/relay-codec';
import { receiveTraceFields } from './receive-trace';

test('a payload is known by its hash, and by its id if it is a message', () => {
  const message = encodeMessage({
    messageContent: new Uint8Array(),
    sender: new Uint8Array(),
    receiver: new Uint8Array(),
    timestamp: 0,
    messageId: { senderDeviceId: new Uint8Array([171]), senderSeq: 7 },
    messageType: 3,
  });
  expect(receiveTraceFields(message)).toMatchObject({ bytes: message.length, type: 3, id: 'ab:7' });
  expect(receiveTraceFields(new Uint8Array([1, 2, 3]))).toEqual({
    hash: '039058c6f2c0cb492c533b0a4d14ef77',
    bytes: 3,
  });
});
