import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import type { MediaCrypto } from '@/services/call-media/media-crypto';
import { createRekeyCoalescer } from './rekey-coalescer';

/** The meeting's media secret (MMS), as it is sent to its members. */
export interface Rekey {
  meetingId: string;
  mms: Uint8Array;
  generation: number;
  /** When the secret was sent, in server time. */
  ts: number;
}

/** Whether a member gets the secret through the meeting's group or in a message of their own. */
export type KeyChannel = 'group' | 'direct';

export interface KeyRecipient {
  did: Did;
  channel: KeyChannel;
}

export type MmsEvent =
  | { kind: 'keyreq-denied'; peerDid: Did }
  | { kind: 'rekey-rolled-back'; reason: string }
  | {
      kind: 'rekeyed';
      generation: number;
      recipients: number;
      directSent: number;
      directFailed: Did[];
    }
  | { kind: 'inbound-rejected'; reason: string; hostDid: Did; generation: number }
  | { kind: 'no-key'; generation: number };

export type InboundRekeyResult = { applied: true } | { applied: false; reason: string };

export interface MmsDistributorPorts {
  selfDid: Did;
  /** The meeting's id in base64url. */
  meetingIdStr: string;
  meetingId: Uint8Array;
  /** Who hosts the meeting. Undefined while that isn't known. */
  hostDid(): Did | undefined;
  originGroupId?: string | undefined;
  /**
   * Whether the host creates a new secret when members change. Otherwise the current one is sent
   * again.
   */
  rotationEnabled?: boolean;
  crypto: Pick<MediaCrypto, 'activeGenerations' | 'mmsOf' | 'newMms' | 'rekey' | 'remember'>;
  /**
   * Holds the keys for the members' sound and pictures. Missing until this device begins to enter
   * the room.
   */
  keyProvider(): Parameters<MediaCrypto['rekey']>[0] | null | undefined;
  direct: { sendRekey(did: Did, rekey: Rekey, signature: Uint8Array): Promise<unknown> };
  broadcast: {
    broadcastRekey(groupId: string, rekey: Rekey, signature: Uint8Array): Promise<unknown>;
  };
  signer: {
    signRekey(rekey: Rekey): Promise<Uint8Array>;
    verifyRekey(hostDid: Did, rekey: Rekey, signature: Uint8Array): Promise<boolean>;
  };
  windowMs?: number;
  now?(): number;
  onEvent?(event: MmsEvent): void;
  onGeneration?(generation: number): void;
}

export type MmsDistributor = ReturnType<typeof createMmsDistributor>;

/**
 * Manages the media secret of one group meeting, and the media keys of the people in its room. In
 * the app, a meeting keeps the secret that its invites contain, so only the last line applies:
 *
 *   host    gathers for 3 s who joins or leaves the meeting, signs a new secret, sends it once to
 *           the group and to each participant who isn't in the group, and uses it
 *   others  use a newer secret if the host has signed it
 *   all     derive a media key for each person in the room
 *
 * A rekey changes `generation` only after this device has set the new keys. If that fails,
 * `generation` still names the former secret.
 */
export function createMmsDistributor(ports: MmsDistributorPorts) {
  const { crypto, direct, broadcast, signer, now = serverTimeNow } = ports;
  const { selfDid, originGroupId, rotationEnabled = true } = ports;
  /** The members who may get the meeting's secret, without this user. */
  const roster = new Map<Did, KeyChannel>();
  let observed = new Set<Did>();
  let generation = 0;

  const coalescer = createRekeyCoalescer({
    run: runRekey,
    ...(ports.windowMs !== undefined && { windowMs: ports.windowMs }),
  });

  const tell = (event: MmsEvent): void => ports.onEvent?.(event);

  const isHost = (): boolean => ports.hostDid() === selfDid;

  function mayChangeRoster(did: Did): boolean {
    if (isHost()) return true;
    console.warn(`[mms] 非主持人,忽略名单变更 ${short(did)}`);
    return false;
  }

  const localRecipients = (): Did[] => [...new Set([...roster.keys(), ...observed])];

  async function applyLocally(mms: Uint8Array, next: number, dids: readonly Did[]): Promise<void> {
    const keyProvider = ports.keyProvider();
    if (!keyProvider) {
      crypto.remember(next, mms);
      console.log(`[mms] 尚无 KeyProvider(未入 room),第 ${next} 代 MMS 已记入内存窗,待入会后注入`);
      return;
    }
    const others = new Set(dids);
    others.delete(selfDid);
    await crypto.rekey(keyProvider, mms, ports.meetingId, [...others, selfDid], next);
  }

  function moveTo(next: number): void {
    generation = next;
    ports.onGeneration?.(next);
  }

  function rollBack(reason: string): void {
    console.warn(`[mms] ${reason}`);
    tell({ kind: 'rekey-rolled-back', reason });
  }

  async function sendToEach(dids: readonly Did[], rekey: Rekey, signature: Uint8Array) {
    const failed: Did[] = [];
    for (const did of dids) {
      await direct.sendRekey(did, rekey, signature).catch((error) => {
        failed.push(did);
        logFailure(`[mms] 给群外参会者 ${short(did)} 单发新钥失败(他将靠 keyreq 自愈):`)(error);
      });
    }
    return failed;
  }

  async function runRekey(triggers: string[]): Promise<void> {
    if (!isHost()) return;
    const recipients = [...roster];
    const on = (channel: KeyChannel) => recipients.filter(([, its]) => its === channel);
    const [inGroup, alone] = [on('group'), on('direct').map(([did]) => did)];
    const next = rotationEnabled ? generation + 1 : generation;
    const mms = rotationEnabled ? crypto.newMms() : crypto.mmsOf(generation);
    if (!mms) {
      const reason = `不轮换模式取不到当前第 ${generation} 代 MMS,跳过本次重发(疑似未 seed / 已 reset)`;
      return rollBack(reason);
    }

    const rekey = { meetingId: ports.meetingIdStr, mms, generation: next, ts: now() };
    let signature: Uint8Array;
    try {
      signature = await signer.signRekey(rekey);
    } catch (error) {
      return rollBack(`主持人签名失败,本次 rekey 取消:${messageOf(error)}`);
    }
    if (inGroup.length > 0) {
      const count = inGroup.length;
      if (!originGroupId) {
        return rollBack(`名单内有 ${count} 个群成员,但没有 originGroupId,无法广播;已回滚`);
      }
      try {
        await broadcast.broadcastRekey(originGroupId, rekey, signature);
      } catch (error) {
        const state = `(${count} 个群成员收不到新钥),已回滚到第 ${generation} 代`;
        return rollBack(`群广播失败${state}:${messageOf(error)}`);
      }
    }
    const directFailed = await sendToEach(alone, rekey, signature);

    await applyLocally(mms, next, localRecipients());
    moveTo(next);
    console.log(
      `[mms] rekey → 第 ${next} 代(${rotationEnabled ? '已轮换' : '未轮换'}) 触发=${triggers.join(',')}`,
      `名单 ${recipients.length} 人(群 ${inGroup.length} / 单发 ${alone.length})`,
      `单发失败 ${directFailed.map(short).join(',') || '无'}`,
    );
    tell({
      kind: 'rekeyed',
      generation: next,
      recipients: recipients.length,
      directSent: alone.length - directFailed.length,
      directFailed,
    });
  }

  /**
   * Checks and applies a new secret for sound and pictures, which the host has sent. Returns the
   * reason if it was rejected, otherwise undefined.
   */
  async function objectionTo(
    signerDid: Did,
    rekey: Rekey,
    signature: Uint8Array,
  ): Promise<string | undefined> {
    if (rekey.meetingId !== ports.meetingIdStr) {
      return `会议不匹配(本端 ${ports.meetingIdStr} / 消息 ${rekey.meetingId})`;
    }
    const host = ports.hostDid();
    if (!host) return '主持人未知(room metadata 尚未同步),无法判定 rekey 来源';
    if (signerDid !== host) {
      return `签名者不是本会议主持人(期望 ${short(host)} / 实际 ${short(signerDid)})`;
    }
    try {
      if (!(await signer.verifyRekey(host, rekey, signature))) {
        return '主持人签名验证不通过(可能是伪造的 rekey)';
      }
    } catch (error) {
      return `验签抛错:${messageOf(error)}`;
    }
    if (crypto.activeGenerations().length > 0 && rekey.generation <= generation) {
      return `代数不新(本端第 ${generation} 代),按幂等/乱序丢弃`;
    }
    try {
      await applyLocally(rekey.mms, rekey.generation, localRecipients());
    } catch (error) {
      return `本端重派生/重注入失败,保持第 ${generation} 代:${messageOf(error)}`;
    }
    return undefined;
  }

  /**
   * Sets the media keys of everybody in the room. Returns false if there is no secret, or no
   * `keyProvider` yet.
   */
  async function reinjectCurrent(): Promise<boolean> {
    if (!ports.keyProvider()) {
      console.log('[mms] 补注入:尚无 KeyProvider(未入 room),跳过');
      return false;
    }
    const mms = crypto.mmsOf(generation);
    if (mms) {
      await applyLocally(mms, generation, localRecipients());
      return true;
    }
    const text = `内存窗里没有第 ${generation} 代 MMS —— 本端解不开任何画面,请求补钥`;
    console.warn(`[mms] 补注入:${text}`);
    tell({ kind: 'no-key', generation });
    return false;
  }

  return {
    isHost,
    generation: (): number => generation,
    currentMms: (): Uint8Array | undefined => crypto.mmsOf(generation),
    roster: (): KeyRecipient[] => Array.from(roster, ([did, channel]) => ({ did, channel })),
    hasMms: (did: Did): boolean => roster.has(did),
    localRecipients,
    applyLocally,
    reinjectCurrent,
    runRekey,
    flush: coalescer.flush,
    pendingRekeys: coalescer.pendingCount,

    /** Only for the host: gives a member the secret. */
    admit(did: Did, channel: KeyChannel): void {
      if (!mayChangeRoster(did) || did === selfDid) return;
      roster.set(did, channel);
      coalescer.add(`join:${did}`);
    },

    /** Only for the host: excludes a member from all further secrets. */
    evict(did: Did): void {
      if (mayChangeRoster(did) && roster.delete(did)) coalescer.add(`leave:${did}`);
    },

    /** Answers a member who can't decrypt the media. Only people in `roster` get the secret. */
    onKeyReq(did: Did): void {
      if (!isHost()) return;
      if (roster.has(did)) {
        coalescer.add(`keyreq:${did}`);
        return;
      }
      console.warn(
        `[mms] 拒绝 ${short(did)} 的补钥请求:不在 mmsRecipients 名单内(未授权 / 已被移出)`,
      );
      tell({ kind: 'keyreq-denied', peerDid: did });
    },

    /**
     * Replaces the list of members who may get the meeting's secret. Doesn't send it to anybody.
     */
    setRoster(recipients: readonly KeyRecipient[]): void {
      roster.clear();
      for (const { did, channel } of recipients) roster.set(did, channel);
      roster.delete(selfDid);
    },

    async applyInboundRekey(
      signerDid: Did,
      rekey: Rekey,
      signature: Uint8Array,
    ): Promise<InboundRekeyResult> {
      const reason = await objectionTo(signerDid, rekey, signature);
      if (reason !== undefined) {
        console.warn(`[mms] 丢弃收到的 rekey(第 ${rekey.generation} 代):${reason}`);
        const { generation } = rekey;
        tell({ kind: 'inbound-rejected', reason, hostDid: signerDid, generation });
        return { applied: false, reason };
      }
      moveTo(rekey.generation);
      const people = `分发名单 ${roster.size} 人 / 在场 ${observed.size} 人`;
      console.log(`[mms] 已应用主持人 rekey → 第 ${rekey.generation} 代(${people})`);
      return { applied: true };
    },

    /** Takes over the array `mms` and may overwrite it, so pass a copy if you still need it. */
    async seedInitialMms(mms: Uint8Array, first = 0): Promise<void> {
      generation = first;
      await applyLocally(mms, first, localRecipients());
    },

    /** Sets who else is in the room, because this device needs a media key for each of them. */
    setParticipants(dids: readonly Did[]): void {
      const present = new Set(dids);
      present.delete(selfDid);
      if (present.size === observed.size && [...present].every((did) => observed.has(did))) return;
      observed = present;
      console.log(`[mms] 在场者更新 → ${present.size} 人,重注入本代密钥`);
      reinjectCurrent().catch(logFailure('[mms] 在场者密钥注入失败:'));
    },

    reset(): void {
      coalescer.reset();
      roster.clear();
      observed = new Set();
      generation = 0;
    },
  };
}

const short = (did: Did): string => `${did.slice(0, 16)}…`;
