import { View } from 'react-native';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { FontFamily } from '@/theme/tokens';
import { HighlightedText } from './highlighted-text';

const REPORT = 'Quarterly report on sales and customer satisfaction 2026 draft.pdf';
const PLAN = '二〇二六年第三季度华东地区客户满意度调查与销售工作计划汇总初稿.pdf';

test.each([
  ['Quarterly', REPORT, /^Quarterly.*….*draft\.pdf$/],
  ['report', REPORT, /^Quarterly report….*draft\.pdf$/],
  ['sales', REPORT, /^…sales….*draft\.pdf$/],
  ['satisfaction', REPORT, /^….*satisfaction 2026 draft\.pdf$/],
  ['draft', REPORT, /^Quarterly.*….*draft\.pdf$/],
  ['满意度', PLAN, /^…满意度….*初稿\.pdf$/],
  ['计划', PLAN, /^….*计划汇总初稿\.pdf$/],
])('a long file name found by "%s" shows that word and its own end', async (word, name, part) => {
  await render(
    <View style={{ width: 200 }}>
      <HighlightedText isFile text={name} keyword={word} />
    </View>,
  );
  const shown = page.getByText(part);
  await expect.element(shown).toBeInTheDocument();
  expect(shown.element().scrollWidth).toBeLessThanOrEqual(200);
  const match = shown.getByText(word, { exact: true }).element();
  expect(getComputedStyle(match).fontFamily).toContain(FontFamily.bold);
});
