import { t } from '@/i18n/i18n';
import { messageOf } from '@/lib/errors';
import { showAlert } from '@/platform/alert';

/** Services write their errors in Chinese, as all texts, so they are translated here. */
export const showFailure = (title: string, error: unknown): void =>
  showAlert(t(title), t(messageOf(error) || '请重试。'), [{ label: t('好') }]);
