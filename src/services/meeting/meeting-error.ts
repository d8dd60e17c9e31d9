import { ResultCode } from '@/services/wire/gen/signal-v1-meeting';

/**
 * Either the channel itself gave up, for one of the first four reasons, or the server sent an error
 * code.
 */
export type MeetingErrorCode = 'CLOSED' | 'DISCONNECTED' | 'PROTOCOL' | 'TIMEOUT' | ResultCode;

export class MeetingChannelError extends Error {
  override name = 'MeetingChannelError';

  constructor(
    readonly code: MeetingErrorCode,
    message: string,
  ) {
    super(message);
  }
}

const UNCERTAIN: readonly unknown[] = [
  'DISCONNECTED',
  'TIMEOUT',
  ResultCode.RESULT_CODE_UPSTREAM,
  ResultCode.RESULT_CODE_IN_PROGRESS,
] satisfies MeetingErrorCode[];

/**
 * Whether the server may have carried out the request despite the error. If a fresh snapshot shows
 * that it hasn't, send the request again.
 */
export const isOutcomeUncertain = (error: unknown): error is MeetingChannelError =>
  error instanceof MeetingChannelError && UNCERTAIN.includes(error.code);
