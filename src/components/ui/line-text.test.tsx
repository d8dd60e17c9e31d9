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
  expect(drawnIn(container)).toMatch(seen);
  expect(Math.min(...roomBesideText(container))).toBeGreaterThan(-0.5);
});

// Some Arabic letters, such as "ب", are much wider at the end of a word than within it.
test.each(['Ada: مساء الخير، أردت أن أخبرك عن النزهة', 'Ada: كتبت البنات بثبات في بيتنا تثبيتا'])(
  'when "%s" gets narrower, it shows all that has room, and no half letters',
  async (text) => {
    const { container } = await render(
      <View>
        <AppText raw numberOfLines={1}>
          {text}
        </AppText>
      </View>,
    );
    for (let width = 200; width > 100; width -= 3) {
      container.style.width = `${width}px`;
      await nextFrame();
      const [before, after] = roomBesideText(container);
      expect(Math.min(before, after), `${width}`).toBeGreaterThan(-0.5);
      expect(before + after, `${width}`).toBeLessThan(30);
    }
  },
);

test('a page that is shown again has its lines cut from the first frame, and texts are copied once', async () => {
  const { container } = await render(
    <View style={{ width: 160 }}>
      <AppText raw numberOfLines={1}>
        المضيف: Ada Lovelace, Ben
      </AppText>
    </View>,
  );
  const seen = drawnIn(container);
  expect(seen).toMatch(/^المضيف: Ada Love\P{M}*…$/u);

  container.style.display = 'none';
  await nextFrame();
  container.style.display = '';
  await nextFrame();
  expect(drawnIn(container)).toBe(seen);

  getSelection()?.selectAllChildren(container);
  expect(String(getSelection())).toBe('المضيف: Ada Lovelace, Ben');
});

const partsIn = (container: Element) =>
  [...container.querySelectorAll('[dir] > span')].filter(
    (part) => part.textContent && getComputedStyle(part).opacity === '1',
  );

const drawnIn = (container: Element) =>
  partsIn(container)
    .map((part) => part.textContent.replace(DIRECTION_MARKS, ''))
    .join('');

/** How many pixels are empty at the line's left and right end. */
function roomBesideText(container: Element): [number, number] {
  const line = container.querySelector('[dir]')?.getBoundingClientRect() ?? new DOMRect();
  const letters = partsIn(container)[0]?.getBoundingClientRect() ?? new DOMRect();
  return [letters.left - line.left, line.right - letters.right];
}

/** Resolves once the browser has drawn. */
const nextFrame = () =>
  new Promise<void>((resolve) => {
    requestAnimationFrame(() => {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = () => resolve();
      port2.postMessage('');
    });
  });
