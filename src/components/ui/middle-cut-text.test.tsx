import { View } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { MiddleCutText } from './middle-cut-text';

const LONG = 'Quarterly financial report of the northern branch';
const UNSPACED = 'IMG_20260101_summer_in_the_mountains_0042';
const ARABIC = 'التقرير المالي ربع السنوي للفرع الشمالي في المدينة.pdf';

test.each([
  { name: 'Budget', shown: /^Budget$/ },
  { name: LONG, shown: /^Quarterly .*….* branch$/ },
  { name: UNSPACED, shown: /^IMG_2026.*….*_0042$/ },
  // An Arabic name with a Latin extension. It is drawn as one text, because the browser then orders
  // the letters of both directions itself.
  { name: ARABIC, shown: /^التقرير .*….*المدينة\.pdf$/ },
])('$name keeps its end', async ({ name, shown }) => {
  const { container } = await render(
    <View style={{ width: 200 }}>
      <MiddleCutText>{name}</MiddleCutText>
    </View>,
  );
  const drawn = () =>
    [...container.querySelectorAll('[dir]')].filter(
      (text) => getComputedStyle(text).opacity === '1',
    );
  await expect
    .poll(() => drawn().map((text) => text.textContent))
    .toEqual([expect.stringMatching(shown)]);
  const [text] = drawn();
  expect(text?.scrollWidth).toBeLessThanOrEqual(200);
  // The name's box is no wider than its letters, so that a file's extension can follow without a
  // gap.
  const letters = document.createRange();
  if (text) letters.selectNodeContents(text);
  const gap = Number(text?.getBoundingClientRect().width) - letters.getBoundingClientRect().width;
  expect(gap).toBeLessThan(1);
});
