import { CodedError } from '@/lib/errors';

export type AppCoreErrorCode =
  /** A port or command that the caller needs has not been registered. */
  | 'ERR_CORE_PORT_MISSING'
  | 'ERR_CORE_STOPPED'
  /** Some resources could not be released; `causes` says why. */
  | 'ERR_CORE_STOP_FAILED'
  | 'ERR_CORE_NOT_STARTED';

export class AppCoreError extends CodedError {
  override name = 'AppCoreError';

  constructor(
    override readonly code: AppCoreErrorCode,
    text: string,
    readonly causes: readonly unknown[] = [],
  ) {
    super(code, `[${code}] ${text}`);
  }
}
