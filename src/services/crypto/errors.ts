import { CodedError } from '@/lib/errors';

export type CryptoErrorCode =
  | 'INVALID_INPUT'
  | 'DECRYPT_FAILED'
  | 'UNSUPPORTED_POSEIDON_ARITY'
  | 'HINT_DECRYPT_FAILED'
  | 'SEALED_BOX_OPEN_FAILED'
  | 'REMARK_DECRYPT_FAILED'
  | 'GROUP_MSG_DECRYPT_FAILED'
  | 'GROUP_KEY_DIST_INVALID'
  | 'MEDIA_DECRYPT_FAILED';

/**
 * An error of a function in this folder. The functions can also throw unconverted errors of
 * libraries, for example for invalid hexadecimal text.
 */
export class CryptoError extends CodedError {
  override readonly name = 'CryptoError';

  constructor(
    override readonly code: CryptoErrorCode,
    message: string,
  ) {
    super(code, message);
  }
}
