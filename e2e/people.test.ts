import { renderSVG } from 'uqr';
import { expect } from 'vitest';
import { feedCamera } from '../test/feed-camera.ts';
import { test } from './kit.ts';

test('a person is found by name and by card, and what was written to them by a word', async ({
  openPhone,
  startPhone,
}) => {
  const [ada, bob] = await Promise.all([openPhone('ada'), startPhone('bob')]);
  const did = await bob.create('google', 'bob@example.com');
  expect(await bob.setUsername('bobby')).toEqual({ ok: true });
  await ada.signUp();

  await ada.press('新建聊天');
  await ada.press('新建联系人');
  await ada.write('搜索 DID / 用户名', 'bobby');
  await ada.press('@bobby');
  await ada.write('备注名', 'Bob from work');
  await ada.press('完成');
  await ada.press('发消息');
  await ada.write('输入消息', 'Lunch on Friday?');
  await ada.press('发送');
  await ada.see('Lunch on Friday?');

  await ada.open('/');
  await ada.page.getByRole('search').click();
  await ada.write('搜索', 'friday');
  await ada.press('Bob from work');
  await ada.see('Lunch on Friday?');

  await ada.open('/contact-add');
  const showCode = (text: string) =>
    ada.page.evaluate(feedCamera, `data:image/svg+xml,${encodeURIComponent(renderSVG(text))}`);
  await showCode('nonsense');
  await ada.press('通过二维码添加');
  await ada.see('二维码无效');
  // The app prevents the browser from going back, so `goBack` never ends.
  ada.page.goBack().catch(() => {});
  await ada.page.getByText('二维码无效').waitFor({ state: 'detached' });
  await showCode(`kelbo://did/${did.slice(-32)}`);
  await ada.press('通过二维码添加');
  await ada.see('仅自己可见');
  await ada.see('Bob from work');
});
