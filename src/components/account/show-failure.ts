import { t } from '@/i18n/i18n';
import { hasCode, messageOf } from '@/lib/errors';
import { showAlert } from '@/platform/alert';

const UNREACHED = [
  'ERR_NETWORK',
  'ERR_TIMEOUT',
  'ERR_TOO_FEW_SHARES',
  'ERR_SHARE_NOT_KEPT',
  'ERR_BACKUP_NOT_KEPT',
];

export const showFailure = (title: string, error: unknown): void =>
  showAlert(t(title), failureText(error), [{ label: t('好') }]);

/**
 * The text to show for an error. Services write their messages in Chinese, as keys for translation.
 */
export const failureText = (error: unknown): string => t(plainText(error));

/** Returns a sentence that users understand, in Chinese, as the key for its translation. */
function plainText(error: unknown): string {
  if (hasCode(error, 'ERR_NOTHING_KEPT')) return '你选择的账号不属于此身份';
  if (UNREACHED.some((code) => hasCode(error, code))) return '网络错误，请重试';
  const { status, code } = Object(error) as { status?: number; code?: unknown };
  if (status === 401) return '需要重新登录';
  if (status === 429) return '尝试次数过多，请稍后再试';
  // Only the app's own messages are shown. Those of servers, packages and the JavaScript engine are
  // written for engineers.
  const isForUsers =
    !status && !/^ERR_(GOOGLE|WALLET)/.test(String(code)) && !(error instanceof TypeError);
  return (isForUsers && messageOf(error)) || '请重试。';
}
