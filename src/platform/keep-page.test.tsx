import { expect, test } from 'vitest';
import { keepPageFor } from './keep-page.web';

const isAsked = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));

test('the browser asks before it closes the page, only while something is being written', async () => {
  const first = Promise.withResolvers<void>();
  const second = Promise.withResolvers<void>();
  for (const { promise } of [first, second]) keepPageFor(promise);
  first.resolve();
  await first.promise;
  expect(isAsked()).toBe(true);

  second.reject(new Error('The disk is full.'));
  await second.promise.catch(() => {});
  expect(isAsked()).toBe(false);
});
