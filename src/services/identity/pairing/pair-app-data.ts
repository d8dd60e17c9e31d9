import { type Did, didHex } from '@/lib/did';
import { isWalletId, type WalletId } from '@/state/persist-common';

const VERSION = 1;
const LONGEST_OWNER = 320;

/** What the new device shows about the identity that it joins. */
export interface PairIdentity {
  method: 'google' | 'apple' | 'wallet';
  /**
   * The e-mail address of the Google or Apple account that owns the identity, if known. If a wallet
   * owns it, the wallet's address.
   */
  owner?: string;
  walletId?: WalletId;
  creationChain?: 'ETH' | 'BSC' | 'Polygon';
}

/**
 * The key that encrypts what an identity keeps on servers for itself, such as remarks, and the
 * account key's signature of it. Both are in hex.
 */
export interface PairRecoveryKey {
  pdk: string;
  signature: string;
}

/** What the old device tells the new one about the identity. It is sent as JSON. */
export interface PairAppData extends PairIdentity {
  v: typeof VERSION;
  did: Did;
  recoveryKey?: PairRecoveryKey;
}

/** Throws if the new device would refuse the data. */
export function encodePairAppData(
  did: Did,
  { method, owner, walletId, creationChain }: PairIdentity,
  recoveryKey?: PairRecoveryKey,
): string {
  const data = { v: VERSION, did, method, owner, walletId, creationChain, recoveryKey };
  const text = JSON.stringify(data);
  decodePairData(text, did);
  return text;
}

export function decodePairData(
  text: string | undefined,
  did: Did,
): { identity: PairIdentity | null; recoveryKey?: PairRecoveryKey } {
  if (text === undefined) return { identity: null };
  const data = parse(text);
  check(
    data.v === VERSION && isText(data.did) && isSameBody(data.did, did),
    '扫码身份资料版本或 DID 不匹配',
  );
  const identity = identityIn(data);
  const { recoveryKey } = data;
  if (recoveryKey === undefined) return { identity };
  check(isRecoveryKey(recoveryKey), '配对恢复凭据格式无效');
  return { identity, recoveryKey: { pdk: recoveryKey.pdk, signature: recoveryKey.signature } };
}

type Untrusted = { readonly [Field in keyof PairAppData]?: unknown };

function parse(text: string): Untrusted {
  let data: unknown;
  try {
    data = JSON.parse(text);
  } catch {
    throw new Error('扫码身份资料不是有效 JSON');
  }
  check(data instanceof Object && !Array.isArray(data), '扫码身份资料格式无效');
  return data;
}

function identityIn({ method, owner, walletId, creationChain }: Untrusted): PairIdentity {
  check(
    method === 'google' || method === 'apple' || method === 'wallet',
    '扫码身份资料登录方式无效',
  );
  check(owner === undefined || isOwner(owner), '扫码身份资料 owner 无效');
  if (method === 'wallet') {
    check(owner !== undefined && /^0x[0-9a-f]{40}$/i.test(owner), '扫码身份资料钱包地址无效');
    check(walletId === undefined || isWalletId(walletId), '扫码身份资料钱包类型无效');
    check(creationChain === undefined || isChain(creationChain), '扫码身份资料创建链无效');
    return {
      method,
      owner,
      ...(walletId && { walletId }),
      ...(creationChain && { creationChain }),
    };
  }
  check(walletId === undefined && creationChain === undefined, '扫码身份资料字段与登录方式不匹配');
  check(owner === undefined || isEmail(owner), '扫码身份资料邮箱无效');
  return { method, ...(owner && { owner }) };
}

export const isEmail = (text: string): boolean => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);

function check(holds: boolean, otherwise: string): asserts holds {
  if (!holds) throw new Error(otherwise);
}

const isText = (value: unknown): value is string => typeof value === 'string';

const isOwner = (value: unknown): value is string =>
  isText(value) && value.trim() !== '' && value.length <= LONGEST_OWNER;

const isChain = (value: unknown): value is PairIdentity['creationChain'] & string =>
  value === 'ETH' || value === 'BSC' || value === 'Polygon';

const isHex = (value: unknown, digits: number): boolean =>
  isText(value) && value.length === digits && /^[0-9a-f]*$/.test(value);

function isRecoveryKey(value: unknown): value is PairRecoveryKey {
  const { pdk, signature } = Object(value) as { pdk?: unknown; signature?: unknown };
  return isHex(pdk, 64) && isHex(signature, 128);
}

function isSameBody(received: string, expected: Did): boolean {
  const body = didHex(received).toLowerCase();
  return /^[0-9a-f]{32}$/.test(body) && body === didHex(expected).toLowerCase();
}
