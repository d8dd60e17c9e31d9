import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import type { GroupIdentity } from '@/services/crypto';
import { groupAddr } from '@/services/relay/addresses';
import { nextVer, type PushToken } from './create-token-registry';
import type { devTagFor } from './device-tag';
import { buildEncToken } from './enc-token';
import type { PushKey, putPushBind } from './push-gateway';
import {
  failing,
  giveUp,
  type RegistrationResult,
  resultOf,
  tryLater,
} from './registration-result';

const DAY_MS = 24 * 60 * 60_000;
const VALID_MS = 30 * DAY_MS;
const RENEW_BEFORE_MS = 3 * DAY_MS;

/**
 * The prefix of the keys under which each `PushBindState` is stored. The group's address in hex
 * follows it.
 */
export const BIND_STATE_PREFIX = 'push.bind.state.v1.';

/**
 * This phone's registration for pushes from a private group, as last accepted by the server that
 * stores the group. Saved as JSON.
 */
export interface PushBindState {
  token: string;
  /**
   * The tag by which the group identifies this phone, in hex. It depends on the member's keys, so
   * it changes if the user joins again or with another identity.
   */
  devTag?: string;
  /**
   * This id is encrypted together with the push token. It may change when the user signs in again,
   * and the registration must then be renewed.
   */
  deviceId?: string;
  keyId: number;
  /**
   * The push service's public key, with which the push token was encrypted, in hex. Missing in data
   * of former versions.
   */
  pushKey?: string;
  ver: number;
  /** When the registration expires and when it was written, in the server's time. */
  notAfter: number;
  at: number;
}

interface PrivacyBindPorts {
  groups: { privateGroupIds(): readonly string[]; subscribe(listener: () => void): () => void };
  isCurrent(did: Did): boolean;
  /** Calls back when the network or the user returns. Failed registrations are then tried again. */
  watchReturn(callback: () => void): () => void;
  /**
   * Calls the listener when the identity's store has registered or deleted this phone's push token.
   */
  subscribeRegistration(listener: () => void): () => void;
  getGk(did: Did, groupId: string): Promise<GroupIdentity | null>;
  devTagFor: typeof devTagFor;
  acquireToken(): Promise<Pick<PushToken, 'token'> | null>;
  gateway: { getPushKey(did: Did): Promise<PushKey>; putPushBind: typeof putPushBind };
  /** The name by which the push service finds the identity's store. */
  homeHintOf(did: Did): Promise<string | undefined>;
  deviceIdOf(did: Did): Promise<string | null>;
  /** The device's time, corrected by the servers' clocks. */
  now(): number;
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
}

/**
 * Registers this phone for the pushes of private groups. A group's store knows members only by
 * their keys in that group. The identity is in the encrypted token, which only the push service can
 * read.
 */
export function createPrivacyPushBind({ gateway, groups, now, ...ports }: PrivacyBindPorts) {
  /** When the registrations expire that were checked or written since the app's start, by group. */
  const expiries = new Map<string, number>();

  async function write(did: Did, groupId: string): Promise<{ skipped: boolean; ver: number }> {
    const identity = await ports.getGk(did, groupId);
    if (!identity) {
      throw giveUp(`隐私群 ${groupId.slice(0, 8)}… 无本地 gk(尚未入群或钥未到),跳过`);
    }
    const address = groupAddr(hexToBytes(groupId));
    const addressHex = bytesToHex(address);
    const { sign } = identity;
    const devTag = await ports.devTagFor(addressHex, sign.publicKey);
    const acquired = await ports.acquireToken();
    if (!acquired) throw tryLater('无可用推送通道或取 token 失败');
    const { token } = acquired;
    const [key, homeHint] = await Promise.all([
      gateway.getPushKey(did),
      ports.homeHintOf(did),
    ]).catch(failing(tryLater, '取推送公钥或 home 分片句柄失败'));
    if (!homeHint) {
      throw tryLater('home_hint 为空 —— push-service 将无从定位 home 分片');
    }

    const { keyId } = key;
    const stateKey = BIND_STATE_PREFIX + addressHex;
    const held = (await ports.kvGet(stateKey)) as PushBindState | null | undefined;
    const deviceId = await ports.deviceIdOf(did);
    if (!deviceId) throw giveUp('取不到本机 device_id(无设备会话),无法封装 enc_token');
    const at = now();
    const pushKey = bytesToHex(key.pubkey);
    const next = { token, keyId, pushKey, devTag: bytesToHex(devTag), deviceId };
    if (held && isSame(held, next) && !endsSoon(held.notAfter, at)) {
      expiries.set(groupId, held.notAfter);
      return { skipped: true, ver: held.ver };
    }
    const seal = async () => buildEncToken({ ...key, did, deviceId, token });
    const encToken = await seal().catch(failing(giveUp, '封装 enc_token 失败'));

    const ver = nextVer(held, at);
    const notAfter = at + VALID_MS;
    const bind = { groupAddr: address, groupId, sign, devTag, encToken, homeHint, ver, notAfter };
    await gateway.putPushBind(bind).catch(failing(tryLater, '写入隐私群绑定失败'));
    await ports.kvSet(stateKey, { ...next, ver, notAfter, at } satisfies PushBindState);
    expiries.set(groupId, notAfter);
    console.log(`[push] 隐私群绑定已登记 group=${addressHex.slice(0, 8)}… ver=${ver}`);
    return { skipped: false, ver };
  }

  const register = (did: Did, groupId: string): Promise<RegistrationResult> =>
    resultOf(write(did, groupId), (reason) => console.warn(`[push] ${reason}`));

  return {
    registerPrivacyBind: register,

    /**
     * Registers this phone for pushes from the identity's private groups, also from those that it
     * joins later. Returns a function that ends this.
     */
    followPrivateGroups(did: Did): () => void {
      const inTurn = createQueue();
      const bound = new Set<string>();
      let tried = new Set<string>();
      let isOver = false;
      const bindNew = () =>
        inTurn(async () => {
          const present = groups.privateGroupIds();
          // Forgets the groups that the user has left. If they join one again, their keys there are
          // new, so this phone must register for the group's pushes again.
          for (const known of [tried, bound]) {
            for (const groupId of known) if (!present.includes(groupId)) known.delete(groupId);
          }
          for (const groupId of present) {
            // The user may have signed out meanwhile. No group may be registered then, because the
            // registration would stay until it expires.
            if (isOver || !ports.isCurrent(did)) return;
            if (tried.has(groupId)) continue;
            tried.add(groupId);
            const { ok } = await register(did, groupId);
            if (ok) bound.add(groupId);
          }
        }).catch(logFailure('[push] 隐私群绑定失败:'));
      const bindRest = () => {
        // Phones may let the app run for so long that its registrations expire.
        for (const [groupId, end] of expiries) if (endsSoon(end, now())) bound.delete(groupId);
        tried = new Set(bound);
        void bindNew();
      };
      const bindAll = () => {
        bound.clear();
        bindRest();
      };
      const ends = [
        groups.subscribe(bindNew),
        ports.watchReturn(bindRest),
        ports.subscribeRegistration(bindAll),
      ];
      void bindNew();
      return () => {
        isOver = true;
        for (const end of ends) end();
      };
    },
  };
}

const isSame = (
  held: PushBindState,
  next: Omit<PushBindState, 'ver' | 'notAfter' | 'at'>,
): boolean =>
  (['token', 'keyId', 'pushKey', 'devTag', 'deviceId'] as const).every(
    (name) => held[name] === next[name],
  );

const endsSoon = (notAfter: number, at: number): boolean =>
  notAfter > 0 && notAfter - at < RENEW_BEFORE_MS;
