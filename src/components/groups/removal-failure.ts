import { hasCode } from '@/lib/errors';

/** Since then, nothing is written to the group until there is one. */
export const NO_NEW_KEY = 'ERR_GROUP_KEY_OWED';

/** What the owner of a group is told when removing somebody has failed, or only the new key for it. */
export const removalFailure = (error: unknown): string =>
  hasCode(error, NO_NEW_KEY)
    ? '已移出群聊。群聊的加密更新完成后，新消息才会发出。'
    : '移出失败,请重试';
