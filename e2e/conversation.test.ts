import { expect } from 'vitest';
import type { Phone } from './browser-phone.ts';
import { join } from './headless/person.ts';
import { test } from './kit.ts';

async function send(phone: Phone, text: string): Promise<void> {
  await phone.write('输入消息', text);
  await phone.press('发送');
}

test('two people find each other and talk, whatever happens to their phones', async ({
  openPhone,
}) => {
  const [ada, ben] = await Promise.all([openPhone('ada'), openPhone('ben')]);
  await Promise.all([ada.signUp(), ben.signUp()]);

  await ben.page.getByRole('tab', { name: '我的' }).click();
  await ben.press('owner: ben@example.com');
  await ben.press('用户名');
  await ben.write('用户名', 'benjamin');
  await ben.see('可用');
  await ben.press('确认');
  await ben.see('@benjamin');
  await ben.open('/');

  await ada.press('新建聊天');
  await ada.press('新建联系人');
  await ada.write('搜索 DID / 用户名', 'benja');
  await ada.press('@benjamin');
  await ada.press('完成');
  await ada.press('发消息');
  await send(ada, 'Shall we meet?');
  await ada.seeMark('已送达');
  await ben.press('Shall we meet?');
  await ada.seeMark('已读');

  await ben.choose('Shall we meet?', '回复');
  await send(ben, 'Gladly. When?');
  await ada.see('Gladly. When?');
  await ada.press('你 Shall we meet?');
  await ada.choose('Gladly. When?', '👍');
  await ben.page.getByRole('button', { name: '👍 1' }).waitFor();
  await ada.choose('Shall we meet?', '编辑');
  await send(ada, 'Shall we meet on Sunday?');
  await ben.see('Shall we meet on Sunday?');
  await ben.see('已编辑');

  await ben.page.context().setOffline(true);
  await send(ben, 'I am on the train');
  await ben.seeMark('发送中');
  await ben.press('返回');
  await ben.see('网络连接失败');
  await ben.page.context().setOffline(false);
  await ada.see('I am on the train');
  await ben.press('I am on the train');

  await ada.write('输入消息', 'Then I will');
  await ada.press('返回');
  await ada.see('仅自己可见');
  await ada.press('返回');
  await ada.see('草稿：Then I will');
  await ada.reload();
  await ada.press('草稿：Then I will');
  await ada.press('发送');
  await ben.see('Then I will');

  await ada.open('/accounts');
  await ada.press('退出登录');
  await ada.press('已有身份');
  await ada.signIn('使用 Google 账号登录', 'ada@example.com');
  await ada.press('@benjamin');
  await ada.see('Shall we meet on Sunday?');
  await send(ben, 'Welcome back');
  await ada.see('Welcome back');
});

test('an old message is found where it was said, passed on and deleted', async ({
  openPhone,
  startPhone,
}) => {
  const dora = await openPhone('dora');
  const [did, [eva, finn]] = await Promise.all([dora.signUp(), join(startPhone, 'eva', 'finn')]);
  await finn.phone.setNickname('Finn');
  await finn.phone.write(did, 'Where is the key?');
  await eva.phone.write(did, 'It is under the mat');
  // These are more messages than a conversation shows at first.
  for (let day = 1; day <= 31; day += 1) await eva.phone.write(did, `Day ${day}`);
  // The pattern must match the whole text: "Day 3" followed by a time starting with 1 reads the
  // same.
  await dora.see(/^Day 31$/);

  const search = async (word: string) => {
    await dora.open('/search');
    await dora.write('搜索', word);
  };
  await search('mat');
  await dora.press('It is under the mat');
  await dora.choose('It is under the mat', '转发');
  await dora.press('Finn');
  const heard = async () => (await finn.phone.talk(did)).map(({ text }) => text);
  await expect.poll(heard).toEqual(['Where is the key?', 'It is under the mat']);

  await Promise.all([dora.see('已删除'), dora.choose('It is under the mat', '删除')]);
  await search('mat');
  await dora.press('It is under the mat');
  await dora.see('Where is the key?');
});
