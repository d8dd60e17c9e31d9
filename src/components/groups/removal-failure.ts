import { hasCode } from '@/lib/errors';

/**
 * A member was removed, but the group has no new key yet. Until it has one, this device sends no
 * messages to the group.
 */
export const NO_NEW_KEY = 'ERR_GROUP_KEY_OWED';

/** Tells the group's owner how far the removal of a member has come before it failed. */
export function removalFailure(error: unknown): string {
  if (hasCode(error, NO_NEW_KEY)) {
    return '已移出群聊。群聊的加密更新完成后，新消息才会发出。';
  }
  return hasCode(error, 'ERR_ONLY_LINK_ENDED')
    ? '移出失败，请重试。原邀请链接已失效。'
    : '移出失败,请重试';
}
