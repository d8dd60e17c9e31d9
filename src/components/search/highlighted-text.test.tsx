import { View } from 'react-native';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { FontFamily } from '@/theme/tokens';
import { HighlightedText } from './highlighted-text';

const NAME = 'Quarterly report on sales and customer satisfaction 2026 draft.pdf';

test.each([
  ['quarterly', 'Quarterly', /^Quarterly.*….*draft\.pdf$/],
  ['report', 'report', /^Quarterly report….*draft\.pdf$/],
  ['sales', 'sales', /^…sales….*draft\.pdf$/],
  ['satisfaction', 'satisfaction', /^…satisfaction….*draft\.pdf$/],
  ['draft', 'draft', /^Quarterly.*….*draft\.pdf$/],
])(
  'a long file name found by "%s" shows that word and its own end',
  async (keyword, word, name) => {
    await render(
      <View style={{ width: 200 }}>
        <HighlightedText isFile text={NAME} keyword={keyword} />
      </View>,
    );
    const shown = page.getByText(name);
    await expect.element(shown).toBeInTheDocument();
    expect(shown.element().scrollWidth).toBeLessThanOrEqual(200);
    const match = shown.getByText(word, { exact: true }).element();
    expect(getComputedStyle(match).fontFamily).toContain(FontFamily.bold);
  },
);
