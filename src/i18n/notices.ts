import type { Catalog } from './create-i18n';

/**
 * A notice stays in the language of the member who wrote it, so phones have to know these in every
 * language. Changing one leaves older notices untranslated.
 */
export const NOTICES = {
  'zh-Hans': {
    群主创建了群聊: '群主创建了群聊',
    群主更新了群头像: '群主更新了群头像',
    '群主把群名改为「{name}」': '群主把群名改为「{name}」',
    '群主添加了 {names}': '群主添加了 {names}',
    '群主移除了 {label}': '群主移除了 {label}',
    '{who} 加入了群组': '{who} 加入了群组',
    '{who} 退出了群组': '{who} 退出了群组',
    '{who} 通过邀请链接加入群组': '{who} 通过邀请链接加入群组',
    '群会议已结束 · {sub}': '群会议已结束 · {sub}',
    '{hostName} 发起了群会议': '{hostName} 发起了群会议',
  },
  en: {
    群主创建了群聊: 'Owner created the group',
    群主更新了群头像: 'The owner changed the group photo',
    '群主把群名改为「{name}」': 'The owner renamed the group to {name}',
    '群主添加了 {names}': 'The owner added {names}',
    '群主移除了 {label}': 'The owner removed {label}',
    '{who} 加入了群组': '{who} joined the group',
    '{who} 退出了群组': '{who} left the group',
    '{who} 通过邀请链接加入群组': '{who} joined the group via an invite link',
    '群会议已结束 · {sub}': 'Group meeting ended · {sub}',
    '{hostName} 发起了群会议': '{hostName} started a group meeting',
  },
} satisfies Record<string, Catalog>;
