import { hasCode } from '@/lib/errors';

/**
 * A member was removed, but the group has no new key yet. Until it has one, this device sends no
 * messages to the group.
 */
export const NO_NEW_KEY = 'ERR_GROUP_KEY_OWED';

/**
 * Tells the group's owner that a member couldn't be removed, or was removed but the group has no
 * new key yet.
 */
export const removalFailure = (error: unknown): string =>
  hasCode(error, NO_NEW_KEY)
    ? '已移出群聊。群聊的加密更新完成后，新消息才会发出。'
    : '移出失败,请重试';
