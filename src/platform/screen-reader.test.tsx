import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { spokenTexts } from '../../test/spoken-texts';
import { announce } from './screen-reader';

test('screen readers are told a text that stands nowhere on the page, and is gone once that was left', async () => {
  announce('Deleted');
  announce('Copied');
  await expect.poll(spokenTexts).toEqual(['Copied']);
  expect(page.getByText('Copied').elements()).toEqual([]);

  document.dispatchEvent(new Event('visibilitychange'));
  await expect.poll(spokenTexts).toEqual([]);
});
