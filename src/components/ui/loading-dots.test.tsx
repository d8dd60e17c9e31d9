import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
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
