import { initLocale } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';

initLocale().catch(logFailure('[boot] 语言设置读取失败，使用系统语言：'));
