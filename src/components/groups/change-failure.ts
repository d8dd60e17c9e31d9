import { hasCode } from '@/lib/errors';
import { isGroupFull } from '@/services/groups/invites/invite-errors';

/** Tells the group's owner why a change to the group has failed. */
export function changeFailure(error: unknown): string {
  if (isGroupFull(error)) return '群成员已满';
  const isUnreached = hasCode(error, 'ERR_NETWORK') || hasCode(error, 'ERR_TIMEOUT');
  return isUnreached ? '网络错误，请重试' : '操作失败，请重试';
}
