import { CodedError, hasCode, messageOf } from '@/lib/errors';

/** Whether the invite is useless for everybody, not only for this user. */
export const isInviteInvalidError = (error: unknown): boolean =>
  /ERR_INVITE_INVALID|ERR_GROUP_NOT_FOUND|ERR_GROUP_DISSOLVED/.test(codeAndMessage(error));

/** Whether an invite can't be used because its group doesn't exist any more. */
export const isInviteRevokedError = (error: unknown): boolean =>
  /ERR_GROUP_NOT_FOUND|ERR_GROUP_DISSOLVED/.test(codeAndMessage(error));

/** Whether the group is full, so that nobody can join until a member leaves. */
export const isGroupFull = (error: unknown): boolean => hasCode(error, 'ERR_GROUP_FULL');

export const groupInviteError = (code: string): CodedError =>
  new CodedError(code, `group-invite: ${code}`);

const codeAndMessage = (error: unknown): string =>
  `${(error as { code?: unknown } | null)?.code ?? ''} ${messageOf(error)}`;
