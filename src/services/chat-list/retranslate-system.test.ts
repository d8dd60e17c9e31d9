import { beforeAll, expect, test } from 'vitest';
import { registerCatalog, setLocalePref } from '@/i18n/i18n';
import { __resetRetranslateForTest, retranslateSystem } from './retranslate-system';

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
  ['zh-Hans', 'A (b)\nc left (the group)', 'A (b)\nc 退出了群组'],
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
