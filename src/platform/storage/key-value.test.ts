import { expect, test } from 'vitest';
import { keyValue } from './key-value';

test('keeps texts of any kind by keys of any kind', async () => {
  const texts = { 'ui.lang.v1': '"zh-Hant"', 'a/b:c %2F': '今天 🙂\n', empty: '' };
  for (const [key, text] of Object.entries(texts)) await keyValue.setItem(key, text);
  await keyValue.setItem('ui.lang.v1', '"fr"');

  expect(await keyValue.getItem('ui.lang.v1')).toBe('"fr"');
  expect(await keyValue.getItem('a/b:c %2F')).toBe('今天 🙂\n');
  expect(await keyValue.getItem('empty')).toBe('');
  // In the browser, other tests may have left their own keys.
  expect(await keyValue.keys()).toEqual(expect.arrayContaining(Object.keys(texts)));
});

test('forgets what is removed, and takes a missing key as removed', async () => {
  for (const key of ['a', 'b', 'c']) await keyValue.setItem(key, key);
  await keyValue.removeItem('a');
  await keyValue.removeItems(['b', 'never stored']);
  await keyValue.removeItem('never stored');
  expect(await Promise.all(['a', 'b', 'c'].map(keyValue.getItem))).toEqual([null, null, 'c']);
});
