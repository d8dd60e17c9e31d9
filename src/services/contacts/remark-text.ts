import { CodedError } from '@/lib/errors';
import { CONTACT_REMARK_MAX_UNITS, identityFieldLength } from '@/lib/identity-field';

/**
 * Trims the remark that the user has typed. Undefined if nothing is left. Throws if it is too long.
 */
export function remarkFrom(text: string): string | undefined {
  const remark = text.trim();
  if (identityFieldLength(remark) > CONTACT_REMARK_MAX_UNITS) {
    throw new CodedError(
      'ERR_REMARK_TOO_LONG',
      `联系人备注超过 ${CONTACT_REMARK_MAX_UNITS} 个输入单位`,
    );
  }
  return remark || undefined;
}
