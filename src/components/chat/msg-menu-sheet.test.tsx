import { SafeAreaInsetsContext } from 'react-native-safe-area-context';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppText } from '@/components/ui/app-text';
import { MsgMenuSheet } from './msg-menu-sheet';

const NO_INSETS = { top: 0, bottom: 0, left: 0, right: 0 };

async function show({ canReact = true } = {}) {
  const calls: string[] = [];
  const call = (name: string) => () => calls.push(name);
  const menu = (visible: boolean) => (
    <SafeAreaInsetsContext value={NO_INSETS}>
      <MsgMenuSheet
        visible={visible}
        mine
        anchor={{ x: 0, y: 0, width: 402, height: 60 }}
        preview={<AppText raw>lifted</AppText>}
        actions={[{ key: 'reply', label: '回复', onPress: call('reply') }]}
        onReact={canReact ? (emoji) => calls.push(emoji) : undefined}
        onClose={call('close')}
      />
    </SafeAreaInsetsContext>
  );
  const screen = await render(menu(true));
  return {
    calls,
    screen,
    button: (name: string) => screen.getByRole('button', { name, exact: true }),
    setVisible: (visible: boolean) => screen.rerender(menu(visible)),
  };
}

test('an action or a reaction ends the menu, and so does the way back', async () => {
  const { calls, button } = await show();
  await expect.element(button('❤️')).toHaveFocus();
  await button('回复').click();
  await button('👍').click();
  await userEvent.keyboard('{Escape}');
  expect(calls).toEqual(['reply', 'close', '👍', 'close', 'close']);
});

test('where nobody could be told of a reaction, none is offered', async () => {
  const { button } = await show({ canReact: false });
  await expect.element(button('回复')).toBeVisible();
  await expect.element(button('👍')).not.toBeInTheDocument();
});

test('lifts the message between reactions and actions; all emoji take their place', async () => {
  const { calls, screen, button, setVisible } = await show();
  const lifted = screen.getByText('lifted');
  await expect.element(lifted).toBeVisible();
  const top = (element: Element) => element.getBoundingClientRect().top;
  expect(top(button('👍').element())).toBeLessThan(top(lifted.element()));
  expect(top(lifted.element())).toBeLessThan(top(button('回复').element()));

  await button('更多').click();
  await expect.poll(() => lifted.elements()).toHaveLength(0);
  await button('😅').click();
  expect(calls).toEqual(['😅', 'close']);

  await setVisible(false);
  await setVisible(true);
  await expect.element(button('回复')).toBeVisible();
});
