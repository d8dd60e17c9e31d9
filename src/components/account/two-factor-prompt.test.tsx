import { type ComponentProps, Fragment } from 'react';
import { SafeAreaInsetsContext } from 'react-native-safe-area-context';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Modal } from '@/platform/views/modal';
import { TwoFactorPrompt } from './two-factor-prompt';

type Props = ComponentProps<typeof TwoFactorPrompt>;

async function open(
  initial: Partial<Props> = {},
  Opener: typeof Modal | typeof Fragment = Fragment,
) {
  const handlers = { onSubmit: vi.fn(), onCancel: vi.fn() };
  const prompt = (props: Partial<Props>) => (
    <SafeAreaInsetsContext value={{ top: 0, bottom: 0, left: 0, right: 0 }}>
      <Opener>
        <TwoFactorPrompt visible busy={false} error={false} {...handlers} {...props} />
      </Opener>
    </SafeAreaInsetsContext>
  );
  const { rerender } = await render(prompt(initial));
  return { ...handlers, change: (props: Partial<Props>) => rerender(prompt(props)) };
}

const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = page.getByPlaceholder('输入密码');

test('hands on the password as it was typed, and keeps it when it was wrong', async () => {
  const { onSubmit, change } = await open();
  await expect.element(button('登录')).toBeDisabled();
  await field.fill('  ');
  await userEvent.keyboard('{Enter}');
  expect(onSubmit).toHaveBeenCalledExactlyOnceWith('  ');

  await change({ busy: true });
  await expect.element(button('返回')).toBeDisabled();
  await expect.element(page.getByText('登录中')).toBeVisible();
  await userEvent.keyboard('{Enter}');
  await change({ error: true });
  await expect.element(page.getByRole('alert')).toHaveTextContent('密码错误');
  await expect.element(field).toHaveValue('  ');
  await expect.element(field).toHaveFocus();
  expect(onSubmit).toHaveBeenCalledOnce();
});

test('what is typed goes into the field, also when another window opened the prompt', async () => {
  const { change } = await open({ visible: false }, Modal);
  await change({ visible: true });
  await expect.element(field).toHaveFocus();
});

test('the hint is fetched on demand, and again after a failure', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const onFetchHint = vi.fn<NonNullable<Props['onFetchHint']>>();
  onFetchHint.mockRejectedValueOnce(new Error('offline')).mockResolvedValue(' moon ');
  await open({ onFetchHint });
  await button('获取密码提示').click();
  await button('加载失败 · 点按重试').click();
  await expect.element(page.getByText('密码提示：moon')).toBeVisible();
});
