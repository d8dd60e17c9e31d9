import type { ComponentProps } from 'react';
import { View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { AppText } from '@/components/ui/app-text';
import { FoldableMessageBody } from './foldable-message-body';
import { foldedPart } from './folded-part';
import { metaTailGhost } from './meta-tail';

type Props = Partial<ComponentProps<typeof FoldableMessageBody>>;

async function show(body: string, props: Props = {}) {
  const content = (changed: Props) => (
    <View style={{ width: 238 }}>
      <FoldableMessageBody
        body={body}
        textStyle={{ fontSize: 17, lineHeight: 25 }}
        longTextStyle={{ fontSize: 15, lineHeight: 23 }}
        ghost={metaTailGhost('10:35', 17)}
        meta={<AppText raw>10:35</AppText>}
        {...changed}
      />
    </View>
  );
  const screen = await render(content(props));
  return {
    button: (name: string) => screen.getByRole('button', { name }),
    height: () => screen.container.clientHeight,
    change: (changed: Props) => screen.rerender(content({ ...props, ...changed })),
  };
}

const lines = (count: number) => Array.from({ length: count }, (_, line) => `${line}`).join('\n');

test.each([
  ['a short text', '好'.repeat(120), false],
  ['30 lines', lines(30), false],
  ['31 lines', lines(31), true],
  ['a text that turns out to take more lines', 'm'.repeat(900), true],
  ['a text that turns out to take less', '好 '.repeat(3) + 'i'.repeat(1001), false],
  ['an endless text', '好'.repeat(20_000), true],
])('%s', async (_name, body, folds) => {
  const { button, height } = await show(body);
  if (folds) await expect.element(button('展开')).toBeVisible();
  else await expect.poll(() => button('展开').elements()).toHaveLength(0);
  expect(height()).toBeLessThan(30 * 25 + 80);
});

test('unfolds and folds by itself', async () => {
  const { button, height } = await show(lines(40));
  await button('展开').click();
  await expect.poll(height).toBeGreaterThan(40 * 23);
  await button('收起').click();
  await expect.poll(height).toBeLessThan(31 * 25 + 80);
});

test('leaves that to its owner, and tells where the action stands', async () => {
  const onExpandedChange = vi.fn();
  const onFoldedActionLayout = vi.fn();
  const { button, change } = await show(lines(40), { onExpandedChange, onFoldedActionLayout });
  await expect.poll(() => onFoldedActionLayout.mock.lastCall).toEqual([30 * 23, 44]);
  await button('展开').click();
  expect(onExpandedChange.mock.calls).toEqual([[true]]);
  await expect.element(button('展开')).toBeVisible();
  await change({ expanded: true });
  await button('收起').click();
  expect(onExpandedChange).toHaveBeenLastCalledWith(false);
});

test('what is drawn of a folded text fills its lines', () => {
  expect(foldedPart('😂'.repeat(2000))).toHaveLength(2 * 401);
  expect(foldedPart(lines(2000))).toBe(lines(31).slice(0, -1));
  expect(foldedPart('i'.repeat(2400))).toHaveLength(2400);
  const heap = '\u0301';
  expect(foldedPart(`a${heap.repeat(100_000)}`)).toHaveLength(100);
  expect(foldedPart(`a${heap.repeat(90)}`.repeat(2000)).length).toBeLessThan(20_000);
});
