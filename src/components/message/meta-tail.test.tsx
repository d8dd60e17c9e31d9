import { View } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { AppText } from '@/components/ui/app-text';
import { MetaTail, metaTailGhost, NBSP, TAIL_GAP } from './meta-tail';

const FULL_LINE = 'Hello wide world, how';
const FONT = { fontFamily: 'monospace', fontSize: 20, lineHeight: 30 };

/** Measured in the test, because each machine has other fonts. */
function widthOf(text: string): number {
  const canvas = new OffscreenCanvas(1, 1).getContext('2d');
  if (!canvas) throw new Error('no canvas');
  canvas.font = `${FONT.fontSize}px ${FONT.fontFamily}`;
  return Math.ceil(canvas.measureText(text).width);
}

test('the ghost is as wide as the meta line', () => {
  const gap = { text: '\u2003', size: 4 };
  expect(metaTailGhost('10:35', 0)).toEqual([gap, { text: '10:35', size: 12 }]);
  const [, , blanks] = metaTailGhost('10:35', 18);
  expect(blanks?.text).toBe(NBSP.repeat(8));
  expect(blanks?.size).toBeCloseTo(11.16, 2);
});

test.each([
  ['a word', 'Hello', true],
  ['a full line', FULL_LINE, false],
  ['a text that ends early in its last line', `${FULL_LINE} are you`, true],
  ['Arabic', 'مرحبا', false],
  ['Arabic at the end', 'Hello العالم', true],
  ['a word after a right-to-left mark', '\u200FHello', false],
  ['a last paragraph in Hebrew', 'Hello\nשלום', false],
])('%s keeps clear of its meta, which is not copied with it', async (_name, text, sharesLine) => {
  const { container } = await render(
    <View style={{ alignItems: 'flex-start', width: widthOf(FULL_LINE) + 2 * TAIL_GAP }}>
      <MetaTail
        a11yLabel={text}
        ghost={metaTailGhost('10:35', 0)}
        meta={<AppText raw style={{ fontSize: 12, lineHeight: 14.4 }}>{`10:35`}</AppText>}
        textStyle={FONT}
      >
        {text}
      </MetaTail>
    </View>,
  );
  getSelection()?.selectAllChildren(container);
  expect(getSelection()?.toString()).toBe(text);

  const words = document.createRange();
  words.selectNodeContents(container.querySelector('[aria-label]')?.firstChild as Node);
  const lines = [...words.getClientRects()];
  const [meta] = [...container.querySelectorAll('div')]
    .slice(-1)
    .map((node) => node.getBoundingClientRect());
  if (!meta) throw new Error('no meta');

  const bottom = Math.max(...lines.map((line) => line.bottom));
  expect(meta.top < bottom).toBe(sharesLine);
  const covered = lines.filter((line) => line.right > meta.left && line.bottom > meta.top + 1);
  expect(covered).toEqual([]);
});
