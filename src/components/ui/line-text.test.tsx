import { View } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { DIRECTION_MARKS } from '@/lib/direction-marks';
import { AppText } from './app-text';

const draft = (
  <AppText raw key="draft">
    {'[مسودة] '}
  </AppText>
);

test.each([
  { text: 'المضيف: \u2068Ada Lovelace\u2069', width: 200, seen: /^المضيف: Ada Lovelace$/ },
  { text: 'المضيف: \u2068Ada Lovelace\u2069', width: 120, seen: /^المضيف: Ada L\p{L}*…$/u },
  {
    text: ['Ada: ', 'مرحبا كيف حالك اليوم يا صديقي'],
    width: 120,
    seen: /^Ada: مرحبا [\p{L} ]+…$/u,
  },
  { text: [draft, 'Good morning, everybody'], width: 130, seen: /^\[مسودة\] Good\P{M}*…$/u },
  { text: 'Host: dd1…789', width: 80, seen: /^Host: dd?1?…$/ },
])('of $text in $width pixels, people read the beginning', async ({ text, width, seen }) => {
  const { container } = await render(
    <View style={{ width }}>
      <AppText raw numberOfLines={1}>
        {text}
      </AppText>
    </View>,
  );
  const drawn = () =>
    [...container.querySelectorAll('[dir] > span')].filter(
      (part) => getComputedStyle(part).opacity === '1',
    );
  await expect
    .poll(() => drawn().map((part) => part.textContent.replace(DIRECTION_MARKS, '')))
    .toEqual([expect.stringMatching(seen)]);

  const line = container.querySelector('[dir]')?.getBoundingClientRect();
  const letters = drawn()[0]?.getBoundingClientRect();
  expect(letters?.left).toBeGreaterThanOrEqual(Number(line?.left));
  expect(letters?.right).toBeLessThanOrEqual(Number(line?.right) + 0.5);
});
