import { SafeAreaInsetsContext } from 'react-native-safe-area-context';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { AppText } from './app-text';
import { NavBar, Screen } from './screen';

const insets = { top: 40, bottom: 34, left: 0, right: 0 };

test.each([
  { props: { onBack: () => {} }, bar: false },
  { props: { title: '' }, bar: true },
  { props: { title: '语言', onBack: null }, bar: true, back: false },
  { props: { left: <AppText>取消</AppText> }, bar: true, back: false },
])('a page with $props has a bar: $bar', async ({ props, bar, back = bar }) => {
  const screen = await render(
    <SafeAreaInsetsContext value={insets}>
      <Screen {...props}>
        <AppText>内容</AppText>
      </Screen>
    </SafeAreaInsetsContext>,
  );
  expect(screen.getByText('内容').element().getBoundingClientRect().top).toBe(bar ? 92 : 40);
  expect(screen.getByRole('button', { name: '返回' }).elements()).toHaveLength(back ? 1 : 0);
});

test('a gap at the bottom takes the place of the safe area', async () => {
  const { container } = await render(
    <SafeAreaInsetsContext value={insets}>
      <Screen edges={['top', 'bottom']} bottomGap={30} />
    </SafeAreaInsetsContext>,
  );
  expect(container.firstElementChild).toHaveStyle({ paddingTop: '40px', paddingBottom: '46px' });
});

test('a long title stays clear of the buttons', async () => {
  const button = <AppText>Подтвердить</AppText>;
  const screen = await render(<NavBar title={'标题'.repeat(40)} right={button} />);
  const boxOf = (text: string) => screen.getByText(text).element().getBoundingClientRect();
  await expect.poll(() => boxOf('标题').right).toBeLessThan(boxOf('Подтвердить').left);
  expect(boxOf('标题').left).toBeGreaterThanOrEqual(58);
});
