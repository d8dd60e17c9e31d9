import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { hideAlerts, showAlert } from './alert.web';

test('only a button closes a dialog', async () => {
  const onPress = vi.fn();
  showAlert('删除?', '此操作无法撤销', [{ label: '取消' }, { label: '删除', onPress }]);
  const dialog = page.getByRole('alertdialog', { name: '删除?' });
  for (let press = 0; press < 3; press++) await userEvent.keyboard('{Escape}');
  await expect.element(dialog).toBeVisible();
  await page.getByRole('button', { name: '删除' }).click();
  expect(onPress).toHaveBeenCalledOnce();
  await expect.element(dialog).not.toBeInTheDocument();

  showAlert('完成');
  await page.getByRole('button', { name: 'OK' }).click();
  await expect.element(page.getByText('完成')).not.toBeInTheDocument();
});

test('an Arabic sentence ends on the left', () => {
  showAlert('تم', 'ارجع لاحقًا.', [{ label: 'OK' }]);
  const text = document.querySelector('dialog p')?.firstChild as Text;
  const [first, last] = [0, text.length - 1].map((at) => {
    const letter = document.createRange();
    letter.setStart(text, at);
    letter.setEnd(text, at + 1);
    return letter.getBoundingClientRect().x;
  });
  expect(last).toBeLessThan(Number(first));
  document.querySelector('dialog button')?.dispatchEvent(new MouseEvent('click'));
});

test('the keyboard goes on where it was', async () => {
  const opener = document.body.appendChild(document.createElement('button'));
  opener.focus();
  showAlert('完成');
  await userEvent.keyboard('{Enter}');
  await expect.element(opener).toHaveFocus();
  opener.remove();
});

test('while hidden, dialogs are not there, and afterwards they wait for their answer', async () => {
  const onPress = vi.fn();
  showAlert('删除和小明的聊天?', undefined, [{ label: '删除', onPress }]);
  const show = hideAlerts();
  showAlert('小红已离开');
  expect(document.body.textContent).not.toMatch(/小明|小红/);

  show();
  await page.getByRole('button', { name: 'OK' }).click();
  await page.getByRole('button', { name: '删除' }).click();
  expect(onPress).toHaveBeenCalledOnce();
  expect(document.querySelector('dialog')).toBeNull();
});
