import { ResultCode } from '@/services/wire/gen/signal-v1-meeting';

/** The channel's own reasons, or a code of the server. */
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
 * Whether a request may have been done all the same. A look at a fresh snapshot tells; where it
 * hasn't, the very same frame may be sent again.
 */
export const isOutcomeUncertain = (error: unknown): error is MeetingChannelError =>
  error instanceof MeetingChannelError && UNCERTAIN.includes(error.code);
