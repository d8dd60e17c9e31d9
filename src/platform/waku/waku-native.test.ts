import { expect, test } from 'vitest';
import { checkErr, loadWakuNative, subscribeError } from './waku-native';

test('each caller has a node of its own, which answers instead of rejecting', async () => {
  const [one, other] = await Promise.all([loadWakuNative(), loadWakuNative()]);
  expect(one).not.toBe(other);
  expect(JSON.parse(await one.connect('/ip4/127.0.0.1/tcp/1/ws', 1000))).toHaveProperty('error');
});

test.each([
  ['no answer', '', undefined],
  ['no JSON', 'ok', undefined],
  ['null', 'null', undefined],
  ['a failure', '{"error":"no peers"}', 'no peers'],
  ['a failure as a record', '{"error":{"code":1}}', '{"code":1}'],
])('reads %s', (_, answer, error) => {
  expect(subscribeError(answer)).toBe(error);
  if (error) expect(() => checkErr(answer)).toThrow(`waku-native: ${error}`);
  else expect(() => checkErr(answer)).not.toThrow();
});

test.each([
  ['granted', { subscriptions: [{}] }, undefined],
  ['granted by a node that lists none', {}, undefined],
  ['taken by nobody', { subscriptions: [] }, 'subscriptions 为空(未订上任何 peer)'],
  ['refused', { error: 'too many' }, 'too many'],
])('a subscription that was %s, as a record and as text', (_, result, error) => {
  expect(subscribeError(JSON.stringify({ result }))).toBe(error);
  expect(subscribeError(JSON.stringify({ result: JSON.stringify(result) }))).toBe(error);
});
