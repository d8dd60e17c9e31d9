import { CodedError } from '@/lib/errors';

const WALLET_IDS = ['metamask', 'okx', 'trust', 'coinbase'] as const;
export type WalletId = (typeof WALLET_IDS)[number];

export const isWalletId = (value: unknown): value is WalletId =>
  (WALLET_IDS as readonly unknown[]).includes(value);

export const SECURE_STORAGE_UNAVAILABLE = 'ERR_SECURE_STORAGE_UNAVAILABLE';

/**
 * Thrown if the device has no secure store. Secrets are then not stored at all, as the plain store
 * is no safe replacement.
 */
export class SecureStorageUnavailableError extends CodedError {
  override name = 'SecureStorageUnavailableError';

  constructor(operation: 'get' | 'set' | 'remove') {
    super(
      SECURE_STORAGE_UNAVAILABLE,
      `[${SECURE_STORAGE_UNAVAILABLE}] 系统安全存储不可用(expo-secure-store 未安装或加载失败),${operation} 被拒绝;不会降级到普通存储——检查原生依赖是否已随构建打入`,
    );
  }
}
