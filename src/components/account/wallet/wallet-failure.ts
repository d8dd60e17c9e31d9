import { failureText } from '@/components/account/show-failure';
import { t } from '@/i18n/i18n';
import { hasCode, messageOf } from '@/lib/errors';
import { isWalletRefusal } from '@/platform/wallet/wallet-refusal';

/** What to tell the user if signing in or registering with a wallet failed. */
export const walletFailure = (error: unknown): string =>
  isWalletRefusal(error) || hasCode(error, 'ERR_WALLET') || !messageOf(error)
    ? t('连接或签名被取消，请重试。')
    : failureText(error);
