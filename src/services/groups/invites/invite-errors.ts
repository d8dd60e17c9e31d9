import { CodedError, hasCode, messageOf } from '@/lib/errors';

/** Whether the invite can't be used any more, whoever tries. */
export const isInviteInvalidError = (error: unknown): boolean =>
  /ERR_INVITE_INVALID|ERR_GROUP_NOT_FOUND|ERR_GROUP_DISSOLVED/.test(codeAndMessage(error));

/** Whether the group itself is gone. */
export const isInviteRevokedError = (error: unknown): boolean =>
  /ERR_GROUP_NOT_FOUND|ERR_GROUP_DISSOLVED/.test(codeAndMessage(error));

/** Nobody gets in before somebody has left. */
export const isGroupFull = (error: unknown): boolean => hasCode(error, 'ERR_GROUP_FULL');

export const groupInviteError = (code: string): CodedError =>
  new CodedError(code, `group-invite: ${code}`);

const codeAndMessage = (error: unknown): string =>
  `${(error as { code?: unknown } | null)?.code ?? ''} ${messageOf(error)}`;
