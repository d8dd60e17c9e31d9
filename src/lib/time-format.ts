import { t } from '@/i18n/i18n';
import { createTimeFormatters } from './create-time-formatters';
import { serverTimeNow } from './server-time';

export const {
  formatClockTime,
  formatBubbleTime,
  formatListTime,
  formatDaySeparator,
  sameDay,
  formatEditedNote,
  formatFileDateTime,
} = createTimeFormatters((text, params) => t(text, params), serverTimeNow);
