import { View } from 'react-native';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { FontFamily } from '@/theme/tokens';
import { HighlightedText } from './highlighted-text';

const REPORT = 'Quarterly report on sales and customer satisfaction 2026 draft.pdf';
const PLAN = '二〇二六年第三季度华东地区客户满意度调查与销售工作计划汇总初稿.pdf';

// How much of a name there is room for depends on the machine's fonts. The rest holds with all.
test.each([
  ['Quarterly', REPORT],
  ['report', REPORT],
  ['sales', REPORT],
  ['satisfaction', REPORT],
  ['draft', REPORT],
  ['满意度', PLAN],
  ['计划', PLAN],
])('a long file name found by "%s" shows that word and its own end', async (word, name) => {
  await render(
    <View style={{ width: 200 }}>
      <HighlightedText isFile text={name} keyword={word} />
    </View>,
  );
  // The whole name comes first, but is invisible.
  const match = page.getByText(word, { exact: true }).last().element();
  const line = match.closest('[aria-hidden]');
  expect(line?.textContent).toContain('…');
  expect(line?.textContent.slice(-6)).toBe(name.slice(-6));
  expect(line?.scrollWidth).toBeLessThanOrEqual(200);
  expect(getComputedStyle(match).fontFamily).toContain(FontFamily.bold);
});
