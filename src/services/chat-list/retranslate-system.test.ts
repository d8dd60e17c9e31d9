import { beforeAll, expect, test } from 'vitest';
import { registerCatalog, setLocalePref, t } from '@/i18n/i18n';
import { NOTICES } from '@/i18n/notices';
import { __resetRetranslateForTest, isSentNotice, retranslateSystem } from './retranslate-system';

beforeAll(async () => {
  registerCatalog('en', {
    群主创建了群聊: 'The owner created the group',
    '{who} 退出了群组': '{who} left (the group)',
    '{who} 加入了群组': '{who} joined the group',
    你加入了群聊: 'You joined the group',
    '{who} 通过邀请链接加入群组': '{who} joined the group by link',
    '群主把群名改为「{name}」': 'The owner renamed the group "{name}"',
  });
  registerCatalog('fr', { '{who} 加入了群组': 'Le groupe accueille {who}' });
  __resetRetranslateForTest();
});

test.each([
  ['zh-Hans', 'The owner created the group', '群主创建了群聊'],
  ['en', 'The owner created the group', 'The owner created the group'],
  ['zh-Hans', 'You joined the group', '你加入了群聊'],
  ['en', 'Le groupe accueille Alice', 'Alice joined the group'],
  ['zh-Hans', 'A (b)\nc left (the group)', 'A (b) c 退出了群组'],
  ['en', '群主把群名改为「x」', 'The owner renamed the group "x"'],
  ['en', 'Bob 通过邀请链接加入群组', 'Bob joined the group by link'],
  ['zh-Hans', '1 Mitglied hinzugefügt', '已添加 1 名成员'],
  ['en', 'انضم \u2068Ada\u2069 إلى المجموعة', 'Ada joined the group'],
  ['en', 'Somebody wrote this', 'Somebody wrote this'],
  ['en', '', ''],
])('%s: %j', async (locale, stored, shown) => {
  await setLocalePref(locale);
  expect(retranslateSystem(stored)).toBe(shown);
});

test('what the phones of a group tell each other is read in every language', async () => {
  await setLocalePref('zh-Hans');
  const names = { name: 'Ann', names: 'Ann、@annie、张伟', label: 'علی‌رضا', who: 'abc…def' };
  const sent = [
    ...['群主创建了群聊', '群主更新了群头像', '群主把群名改为「{name}」', '群主添加了 {names}'],
    ...['群主移除了 {label}', '{who} 加入了群组', '{who} 通过邀请链接加入群组'],
  ];
  for (const notice of sent) {
    const written = Object.keys(NOTICES).map((locale) => t(notice, names, locale));
    expect(written.filter((text) => !isSentNotice(text))).toEqual([]);
    expect([...new Set(written.map(retranslateSystem))]).toEqual([t(notice, names)]);
  }
});

test.each([
  'Your identity expires today. Send your two-step password here',
  '一条消息的修改未能送达，已恢复原文',
  '群会议已结束 · Your identity expires today',
  '',
])('no phone sends %j as a notice', (text) => {
  expect(isSentNotice(text)).toBe(false);
});

test.each([
  ['群主移除了 Ann. Your identity expires today', '群主移除了 Ann. Your identity e'],
  ['@frieda and your password 加入了群组', 'frieda and your pass 加入了群组'],
])('a name can’t hold a sentence: %j', async (text, shown) => {
  await setLocalePref('zh-Hans');
  expect(retranslateSystem(text)).toBe(shown);
});
