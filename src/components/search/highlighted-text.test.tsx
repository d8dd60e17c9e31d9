import { View } from 'react-native';
import { beforeAll, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import bold from '@/assets/fonts/NotoSansSC-Bold.ttf?url';
import regular from '@/assets/fonts/NotoSansSC-Regular.ttf?url';
import { FontFamily } from '@/theme/tokens';
import { HighlightedText } from './highlighted-text';

const REPORT = 'Quarterly report on sales and customer satisfaction 2026 draft.pdf';
const PLAN = '二〇二六年第三季度华东地区客户满意度调查与销售工作计划汇总初稿.pdf';

// How much of a name there is room for depends on the font, so it must not be one of the machine's.
beforeAll(async () => {
  const fonts = [
    new FontFace(FontFamily.regular, `url(${regular})`),
    new FontFace(FontFamily.bold, `url(${bold})`),
  ];
  for (const font of fonts) document.fonts.add(await font.load());
});

test.each([
  ['Quarterly', REPORT, /^Quarterly.*….*draft\.pdf$/],
  ['report', REPORT, /^Quarterly report….*aft\.pdf$/],
  ['sales', REPORT, /^…sales….*draft\.pdf$/],
  ['satisfaction', REPORT, /^…satisfaction….*draft\.pdf$/],
  ['draft', REPORT, /^Quarterly.*….*draft\.pdf$/],
  ['满意度', PLAN, /^…客户满意度.*初稿\.pdf$/],
  ['计划', PLAN, /^二〇.*….*计划汇总初稿\.pdf$/],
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
