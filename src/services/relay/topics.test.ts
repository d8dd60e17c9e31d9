import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { groupTopic, publishTopic, subscribeTopic } from './topics';

const BODY = '00112233445566778899aabbccddeeff';

test('messages for somebody go where they listen', () => {
  const did = canonicalDid(BODY);
  expect(publishTopic(did)).toBe(`/im/1/0x${BODY}/proto`);
  expect(subscribeTopic(did)).toBe(publishTopic(did));
});

test('groups have topics of their own', () => {
  expect(groupTopic(new Uint8Array(32).fill(171))).toBe(`/im/1/0x${'ab'.repeat(32)}/proto`);
});
