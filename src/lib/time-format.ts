import { serverTimeNow } from '@/core/server-clock';
import { t } from '@/i18n/i18n';
import { createTimeFormatters } from './create-time-formatters';

export const {
  formatClockTime,
  formatBubbleTime,
  formatListTime,
  formatDaySeparator,
  sameDay,
  formatEditedNote,
  formatFileDateTime,
} = createTimeFormatters((text, params) => t(text, params), serverTimeNow);
