import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { HeaderButton, TabHeader } from './tab-header';

test('a title is cut only where the buttons begin', async () => {
  await page.viewport(360, 640);
  const title = '聊'.repeat(7);
  const screen = await render(
    <TabHeader title={title}>
      <HeaderButton label="排序" onPress={() => {}}>
        {null}
      </HeaderButton>
      <HeaderButton label="添加" onPress={() => {}}>
        {null}
      </HeaderButton>
    </TabHeader>,
  );
  const heading = screen.getByRole('heading').element();
  expect(heading.scrollWidth).toBe(heading.clientWidth);
});
