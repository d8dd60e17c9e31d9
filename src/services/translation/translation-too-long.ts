import { hasCode } from '@/lib/errors';

/** Whether the app's own translation server refused a text that others might take. */
export const isDefaultTranslationTooLong = (error: unknown): boolean =>
  hasCode(error, 'ERR_TRANSLATE_TOO_LONG') && Object(error).at === 'pralwen';
