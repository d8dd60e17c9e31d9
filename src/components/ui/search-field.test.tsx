import { useState } from 'react';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { AppText } from './app-text';
import { SearchField } from './search-field';

test('shows its hint while it is empty, and can be cleared', async () => {
  function Page() {
    const [text, setText] = useState('');
    return (
      <SearchField
        onChangeText={setText}
        placeholder="搜索"
        right={<AppText>扫码</AppText>}
        value={text}
      />
    );
  }
  const screen = await render(<Page />);
  const input = screen.getByRole('textbox', { name: '搜索' });
  await expect.element(screen.getByText('扫码')).toBeVisible();

  await screen.getByText('搜索').click({ force: true });
  await expect.element(input).toHaveFocus();
  await input.fill('林');
  expect(screen.container.textContent).toBe('');

  await screen.getByRole('button', { name: '清除' }).click();
  await expect.element(input).toHaveValue('');
  await expect.element(screen.getByText('扫码')).toBeVisible();
});
