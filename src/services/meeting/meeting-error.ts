import { ResultCode } from '@/services/wire/gen/signal-v1-meeting';

/**
 * The first four are failures that this device has noticed. A `ResultCode` mostly comes from the
 * server, but this device also uses some itself.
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
