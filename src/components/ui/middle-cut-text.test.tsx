import { View } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { MiddleCutText } from './middle-cut-text';

const LONG = 'Quarterly financial report of the northern branch';
const ARABIC = 'التقرير المالي ربع السنوي للفرع الشمالي في المدينة.pdf';

test.each([
  { name: 'Budget', shown: /^Budget$/ },
  { name: LONG, shown: /^Quarterly .*….* branch$/ },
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
});
