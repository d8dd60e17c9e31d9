import { ResultCode } from '@/services/wire/gen/signal-v1-meeting';

/** A reason of the channel itself, or an error code of the server. */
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

/** Whether the server may have done the request. If a fresh snapshot denies it, send it again. */
export const isOutcomeUncertain = (error: unknown): error is MeetingChannelError =>
  error instanceof MeetingChannelError && UNCERTAIN.includes(error.code);
