import { View } from 'react-native';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { FontFamily } from '@/theme/tokens';
import { HighlightedText } from './highlighted-text';

test('a long file name that was found keeps its end', async () => {
  await render(
    <View style={{ width: 200 }}>
      <HighlightedText
        isFile
        text="Quarterly report of the northern branch, draft.pdf"
        keyword="q"
      />
    </View>,
  );
  const shown = page.getByText(/^Quarterly.*….*draft\.pdf$/);
  await expect.element(shown).toBeInTheDocument();
  expect(shown.element().scrollWidth).toBeLessThanOrEqual(200);
  const match = page.getByText('Q', { exact: true }).last().element();
  expect(getComputedStyle(match).fontFamily).toContain(FontFamily.bold);
});
