import { useState } from 'react';
import { SafeAreaInsetsContext } from 'react-native-safe-area-context';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { ConfirmDialog as ModalDialog } from './confirm-dialog';
import { ConfirmDialog as OverlayDialog } from './confirm-overlay';
import { ConfirmSheet } from './confirm-sheet';
import { PrimaryButton } from './primary-button';

const texts = { title: '删除会话', message: '不可恢复', confirmLabel: '删除' };

test.each([
  { name: 'overlay', Dialog: OverlayDialog },
  { name: 'sheet', Dialog: ConfirmSheet },
])('the $name asks, and the back button cancels', async ({ Dialog }) => {
  const onConfirm = vi.fn();
  const onCancel = vi.fn();
  const page = (visible: boolean) => (
    <SafeAreaInsetsContext value={{ top: 0, bottom: 34, left: 0, right: 0 }}>
      <Dialog {...texts} visible={visible} onConfirm={onConfirm} onCancel={onCancel} />
    </SafeAreaInsetsContext>
  );
  const screen = await render(page(true));
  await screen.getByRole('button', { name: '删除' }).click();
  expect(onConfirm).toHaveBeenCalledOnce();

  await screen.getByText('不可恢复').click();
  expect(onCancel).not.toHaveBeenCalled();
  await screen.getByRole('button', { name: '取消' }).click();
  await userEvent.keyboard('{Escape}');
  expect(onCancel).toHaveBeenCalledTimes(2);

  await screen.rerender(page(false));
  await userEvent.keyboard('{Escape}');
  expect(onCancel).toHaveBeenCalledTimes(2);
  expect(screen.container.textContent).toBe('');
});

test('the keyboard goes on in the dialog, stays there, and then is where it was', async () => {
  function Page() {
    const [visible, setVisible] = useState(false);
    const close = () => setVisible(false);
    return (
      <>
        <PrimaryButton label="退出" onPress={() => setVisible(true)} />
        <PrimaryButton label="帮助" onPress={() => {}} />
        <OverlayDialog {...texts} visible={visible} onConfirm={close} onCancel={close} />
      </>
    );
  }
  const screen = await render(<Page />);
  await userEvent.keyboard('{Tab}{Enter}{Tab}');
  const cancel = screen.getByRole('button', { name: '取消' });
  await expect.element(cancel).toHaveFocus();
  await userEvent.keyboard('{Tab}{Tab}');
  await expect.element(cancel).toHaveFocus();
  await userEvent.keyboard('{Enter}');
  await expect.element(screen.getByRole('button', { name: '退出' })).toHaveFocus();
});

test('a notice in a window has one button, which the back button presses', async () => {
  const onConfirm = vi.fn();
  const screen = await render(<ModalDialog {...texts} visible onConfirm={onConfirm} />);
  await expect.element(screen.getByRole('dialog').getByRole('button')).toHaveTextContent('删除');
  // Escape is pressed until it works, because the dialog starts to listen for keys only a moment
  // after it appears.
  await vi.waitFor(async () => {
    await userEvent.keyboard('{Escape}');
    expect(onConfirm).toHaveBeenCalledOnce();
  });
});
