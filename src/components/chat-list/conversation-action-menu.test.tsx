import { SafeAreaInsetsContext } from 'react-native-safe-area-context';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppText } from '@/components/ui/app-text';
import {
  closeConvMenu,
  openConvMenu,
  resetConvOverlay,
  useConvOverlay,
} from '@/state/conv-overlay';
import { ConversationActionMenu } from './conversation-action-menu';

function setUp() {
  const done: string[] = [];
  const act = (name: string) => () => void done.push(name);
  const handlers = {
    onTogglePin: act('pin'),
    onToggleMute: act('mute'),
    onMarkRead: act('read'),
    onHide: act('hide'),
    onDelete: act('delete'),
  };
  function Page() {
    const { menu } = useConvOverlay();
    const close = () => {
      done.push('close');
      closeConvMenu();
    };
    return (
      <SafeAreaInsetsContext value={{ top: 0, bottom: 0, left: 0, right: 0 }}>
        <ConversationActionMenu state={menu} handlers={handlers} onClose={close} />
      </SafeAreaInsetsContext>
    );
  }
  const open = (flags = { pinned: false, muted: false }) =>
    openConvMenu({
      ...flags,
      row: <AppText>林晚秋</AppText>,
      rowTop: 100,
      rowHeight: 80,
      handlers,
    });
  return { done, open, Page };
}

test('closes before it acts', async () => {
  const { done, open, Page } = setUp();
  const screen = await render(<Page />);
  open();
  await screen.getByRole('menuitem', { name: '删除' }).click();
  expect(done).toEqual(['close', 'delete']);
  await expect.poll(() => screen.container.textContent).toBe('');
});

test('names what it would do now, and Escape closes it', async () => {
  const { done, open, Page } = setUp();
  const screen = await render(<Page />);
  open({ pinned: true, muted: true });
  await expect
    .poll(() =>
      screen
        .getByRole('menuitem')
        .elements()
        .map((item) => item.textContent),
    )
    .toEqual(['取消置顶', '取消免打扰', '标记已读', '隐藏会话', '删除']);
  await userEvent.keyboard('{Escape}');
  expect(done).toEqual(['close']);
  resetConvOverlay();
});

test('the arrow keys go round its entries', async () => {
  const { open, Page } = setUp();
  const screen = await render(<Page />);
  open();
  const entry = (name: string) => screen.getByRole('menuitem', { name });
  await expect.element(entry('置顶')).toBeVisible();
  for (const [key, name] of [
    ['ArrowDown', '置顶'],
    ['ArrowUp', '删除'],
    ['ArrowUp', '隐藏会话'],
    ['ArrowDown', '删除'],
    ['ArrowDown', '置顶'],
  ] as const) {
    await userEvent.keyboard(`{${key}}`);
    await expect.element(entry(name)).toHaveFocus();
  }
  resetConvOverlay();
});
