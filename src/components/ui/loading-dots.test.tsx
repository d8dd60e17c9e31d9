import { expect, onTestFinished, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { registerCatalog, setLocalePref } from '@/i18n/i18n';
import { LoadingDots } from './loading-dots';

test.each([
  ['正在连接...', '正在连接...'],
  ['加载中…', '加载中...'],
  ['..', '...'],
  ['a.b.…', 'a.b....'],
  ['v1.2', 'v1.2'],
])('%s is shown as %s', async (text, shown) => {
  const { container } = await render(<LoadingDots text={text} />);
  expect(container.textContent).toBe(shown);
});

test('a translation is found by the text with its dots', async () => {
  registerCatalog('en', { '正在连接...': 'Connecting…' });
  setLocalePref('en');
  onTestFinished(() => setLocalePref('zh-Hans'));
  const { container } = await render(<LoadingDots text="正在连接..." />);
  expect(container.textContent).toBe('Connecting...');
});
