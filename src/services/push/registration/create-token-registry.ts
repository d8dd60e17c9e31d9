import { bytesToHex } from '@noble/hashes/utils.js';
import { pushLog } from '@/diagnostics/push-diag-log';
import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { messageOf } from '@/lib/errors';
import { createListeners } from '@/lib/listeners';
import { createQueue } from '@/lib/queue';
import { receivedDids } from '@/lib/received-values';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { buildEncToken } from './enc-token';
import type { PushKey, putPushToken } from './push-gateway';
import {
  failing,
  giveUp,
  type RegistrationResult,
  resultOf,
  tryLater,
} from './registration-result';

const PENDING_KEY = 'push.token.pending.v1';
const DAY_MS = 24 * 60 * 60_000;
const RENEW_AFTER_MS = 7 * DAY_MS;

export interface PushToken {
  token: string;
  /** A separate token for the pushes of calls, on phones that have one. */
  voipToken?: string | undefined;
  channelId: string;
  platform: string;
}

/**
 * The registration that the store has last accepted for an identity. Stored as JSON. After it was
 * deleted, only `ver` is left, because some stores still refuse versions that aren't newer.
 */
export interface PushTokenState {
  token: string;
  voipToken?: string | undefined;
  deviceId: string;
  keyId: number;
  /** The key that the push token was encrypted with, in hex. Missing in data of former versions. */
  pushKey?: string;
  ver: number;
  /**
   * `notAfter` is when the push key expires, or 0 if it never does. `at` is when this record was
   * written. Both are times by the servers' clocks.
   */
  notAfter: number;
  at: number;
  platform: string;
  channel: string;
}

export interface TokenRegistryPorts {
  loadSession(did: Did): Promise<DeviceSession | null>;
  acquireToken(): Promise<PushToken | null>;
  gateway: { getPushKey(did: Did): Promise<PushKey>; putPushToken: typeof putPushToken };
  currentIdentity(): Did | null;
  /** The device's time, corrected by the servers' clocks. */
  now(): number;
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  /** Whether calls may ring or vibrate for this identity. */
  wantsCallKit(did: Did): Promise<boolean>;
}

/**
 * Registers this phone's push token at the store of the current identity, and deletes it again.
 *
 *   unknown ── register ──> registered ── new token, push key or device, or 7 days old ──> renewed
 *      │ temporary failure      └─ unregister ──> deleted
 *      └──> pending ── retry ──> registered
 *
 * Registrations and deletions run one after another.
 */
export function createTokenRegistry(ports: TokenRegistryPorts) {
  const { gateway, now } = ports;
  const inTurn = createQueue();
  const registrations = createListeners<[]>('[push] 登记监听失败:');

  const isCurrent = (did: Did): boolean => bodyOf(ports.currentIdentity() ?? '') === bodyOf(did);

  const readState = async (did: Did): Promise<StoredState | null> =>
    ((await ports.kvGet(stateKey(did))) as StoredState | null | undefined) ?? null;

  const readPending = async (): Promise<Did[]> => receivedDids(await ports.kvGet(PENDING_KEY));

  const pendingWithout = async (did: Did): Promise<Did[]> =>
    (await readPending()).filter((other) => bodyOf(other) !== bodyOf(did));

  async function write(did: Did): Promise<{ skipped: boolean; ver: number }> {
    const did8 = shortOf(did);
    const say = (text: string) => pushLog('token', 'info', text);

    say(`开始登记 ${did8}… ①取设备会话`);
    const session = await ports.loadSession(did);
    if (!session) throw giveUp(`账户 ${did8}… 无设备会话,跳过登记`);
    say(`${did8}… ②取推送 token`);
    const acquired = await ports.acquireToken();
    if (!acquired) throw tryLater('无可用推送通道或取 token 失败,本机降级为无推送');
    say(`${did8}… ③取 home 分片推送公钥`);
    const key = await gateway.getPushKey(did).catch(failing(tryLater, '取推送公钥失败'));

    const { deviceId } = session;
    const { token, platform, channelId: channel } = acquired;
    const wantsVoip = acquired.voipToken && (await ports.wantsCallKit(did).catch(() => true));
    const voipToken = wantsVoip ? acquired.voipToken : undefined;
    const pushKey = bytesToHex(key.pubkey);
    const next = { token, voipToken, deviceId, platform, channel, keyId: key.keyId, pushKey };
    const held = await readState(did);
    const at = now();
    if (held && !isOutdated(held, next, at)) {
      say(`${did8}… 已是最新,无需重写(ver=${held.ver})`);
      return { skipped: true, ver: held.ver };
    }

    const seal = async (text: string) => buildEncToken({ ...key, did, deviceId, token: text });
    const encToken = await seal(token).catch(failing(giveUp, '封装 enc_token 失败'));
    const encVoipToken = voipToken ? await seal(voipToken).catch(doWithoutVoip) : undefined;
    const ver = nextVer(held, at);
    const entry = { deviceId, encToken, encVoipToken, platform, channel, callPush: true, ver };
    await gateway.putPushToken(session, entry).catch(failing(tryLater, '写入 token 登记失败'));

    const state: PushTokenState = { ...next, ver, notAfter: key.notAfter, at };
    if (!encVoipToken) delete state.voipToken;
    await ports.kvSet(stateKey(did), state);
    const ctx = { did: did8, ver, channel, keyId: key.keyId };
    pushLog('token', 'info', 'token 已登记', { ctx });
    registrations.tell();
    return { skipped: false, ver };
  }

  /**
   * An identity whose registration has failed temporarily is pending: it is registered again when
   * the user returns.
   */
  async function registerCurrent(): Promise<RegistrationResult | null> {
    const did = ports.currentIdentity();
    if (!did) {
      console.log('[push] 无已登录账户,跳过 token 登记');
      return null;
    }
    const result = await resultOf(write(did), logRefusal);
    await ports.kvSet(PENDING_KEY, !result.ok && result.retryable ? [did] : []);
    return result;
  }

  const registerAllAccounts = () => inTurn(registerCurrent);

  const hasPendingRegistration = async (): Promise<boolean> =>
    (await readPending()).some(isCurrent);

  async function takeBack(did: Did): Promise<{ skipped: boolean; ver: number }> {
    const session = await ports.loadSession(did);
    if (!session) throw giveUp('无设备会话,无法注销(签不了名)');
    const held = await readState(did);
    const { deviceId = session.deviceId, platform = '', channel = '' } = held ?? {};
    const ver = nextVer(held, now());
    const entry = { deviceId, encToken: NOTHING, platform, channel, callPush: true, ver };
    // The store may delete the token although its answer gets lost. If the identity stays or
    // returns, it must register anew.
    if (held) await ports.kvSet(stateKey(did), { ...held, token: '', ver });
    await gateway.putPushToken(session, entry).catch(async (error) => {
      const text = `删除推送登记失败:${messageOf(error)}`;
      if (!isTransient(error)) throw giveUp(text);
      await ports.kvSet(PENDING_KEY, [...(await pendingWithout(did)), did]);
      throw tryLater(text);
    });

    await ports.kvSet(PENDING_KEY, await pendingWithout(did));
    await ports.kvSet(stateKey(did), { ver });
    console.log(`[push] token 登记已注销 did=${shortOf(did)}… ver=${ver}`);
    registrations.tell();
    return { skipped: false, ver };
  }

  return {
    acquireToken: ports.acquireToken,
    isCurrent,
    registerAllAccounts,

    onPushTokenRefreshed(): Promise<RegistrationResult | null> {
      console.log('[push] 平台换发了 token,刷新全部账户的登记');
      return registerAllAccounts();
    },

    retryPendingRegistrations: (): Promise<RegistrationResult | null> =>
      inTurn(async () => ((await hasPendingRegistration()) ? registerCurrent() : null)),

    /** Deletes this phone's token at the identity's store. */
    unregisterPushToken: (did: Did): Promise<RegistrationResult> =>
      inTurn(() => resultOf(takeBack(did), logRefusal)),

    hasPendingRegistration,

    readPushTokenState: readState,

    /** Whether the identity's store has a separate token for the pushes of calls to this phone. */
    registeredWithVoip: async (did: Did): Promise<boolean> =>
      Boolean((await readState(did).catch(() => null))?.voipToken),

    /** Calls the listener whenever a registration was written or deleted. */
    subscribeRegistration: registrations.add,

    /** Forgets the last registration, so that the next one is always sent. */
    clearRegisteredState: (did: Did): Promise<void> => ports.kvSet(stateKey(did), null),
  };
}

const NOTHING = new Uint8Array();

const stateKey = (did: Did): string => `push.token.state.v1.${bodyOf(did)}`;

const shortOf = (did: Did): DidHex => bodyOf(did).slice(0, 8);

const logRefusal = (reason: string, retryable: boolean): void =>
  pushLog('token', 'warn', reason, { cat: retryable ? 'network' : 'bug' });

function doWithoutVoip(error: unknown): undefined {
  const text = `封装 enc_voip_token 失败,本轮来电走普通推送:${messageOf(error)}`;
  pushLog('token', 'warn', text, { cat: 'bug' });
}

/** Whether another attempt may succeed, because the store didn't refuse the request itself. */
function isTransient(error: unknown): boolean {
  const { status } = Object(error);
  return typeof status !== 'number' || status >= 500 || status === 429;
}

/**
 * The version of the next registration. It follows the clock, because the store may have taken the
 * last one although its answer was lost, and some stores take no version twice.
 */
export const nextVer = (held: { ver: number } | null | undefined, at: number): number =>
  Math.max((held?.ver ?? 0) + 1, Math.floor(at / 1000));

type StoredState = Partial<PushTokenState> & { ver: number };

type Registered = Omit<PushTokenState, 'ver' | 'notAfter' | 'at'>;

function isOutdated(held: StoredState, next: Registered, now: number): boolean {
  const { notAfter = 0, at = 0 } = held;
  const isOther = (
    ['token', 'voipToken', 'deviceId', 'platform', 'channel', 'pushKey'] as const
  ).some((name) => (held[name] ?? '') !== (next[name] ?? ''));
  return (
    isOther ||
    held.keyId !== next.keyId ||
    (notAfter > 0 && notAfter - now < DAY_MS) ||
    (at > 0 && now - at >= RENEW_AFTER_MS)
  );
}
