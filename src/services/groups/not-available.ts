import { CodedError } from '@/lib/errors';

/** In place of what nobody can do with groups yet. */
export async function notAvailable(): Promise<never> {
  throw new CodedError('ERR_NOT_AVAILABLE', '群功能尚未开放');
}
