import { hasCode } from '@/lib/errors';

/** Whether the app's own server refused a text as too long. Other services may accept it. */
export const isDefaultTranslationTooLong = (error: unknown): boolean =>
  hasCode(error, 'ERR_TRANSLATE_TOO_LONG') && Object(error).at === 'pralwen';
