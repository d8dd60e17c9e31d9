import { hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import type { Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import { pause } from '@/lib/wait';
import { hangupTrace } from '@/services/call/call-timing';
import { createBoundedSet } from '@/services/call/manager/bounded-set';
import {
  type CallSignal,
  type CallSignalBody,
  callTypeOf,
  decodeCallSignal,
  encodeCallSignal,
  isInviteExpired,
} from '@/services/relay/call-signal';
import type { InboundCall } from '@/services/relay/dispatch/message-dispatcher';
import { CallResult, CallTerminal } from '@/services/wire/gen/signal-v1-meeting';
import { CALL_GROUP_MSG_TYPE, CALL_MSG_TYPE } from '@/services/wire/message-types';

export const DEFAULT_INVITE_TTL_MS = 60_000;

/** How many 1:1 calls are remembered, so that repeated invites don't ring. */
export const SEEN_CALLS_CAPACITY = 64;

/** Pauses before a call signal is repeated, if the relay reported too many messages. */
const THROTTLE_DELAYS_MS = [200, 500];

/** A call signal from another device, with its sender. */
export interface InboundCallSignal extends CallSignal {
  /** The other person in the call, even if the signal comes from one of the user's own devices. */
  peerDid: Did;
  fromSelf: boolean;
  /** The group that the meeting belongs to, if the signal was sent to the whole group. */
  groupId?: string;
}

type MediaType = NonNullable<CallSignal['mediaType']>;

/** The meeting's id and media server, and the secret from which its media keys are derived. */
type MeetingDetails = Pick<
  CallSignalBody,
  | 'meetingId'
  | 'sfuWsUrl'
  | 'sfuPeerId'
  | 'sfuApiUrl'
  | 'instanceId'
  | 'inviteWindow'
  | 'mms'
  | 'generation'
>;

interface SignalingPorts {
  /**
   * Sends a call signal to the peer's devices, and resolves to the number of its message. Fails if
   * the peer has no device. If the user's own devices are meant and there are no others, it
   * resolves to -1.
   */
  send(
    peer: Did,
    payload: Uint8Array,
    messageType: number,
    meetingGroupId?: Uint8Array,
  ): Promise<number>;
  /**
   * Loads the device list of the peer and, by default, that of the user, so that an invite can be
   * sent without delay.
   */
  warmInviteTargets(peer: Did, options?: { includeSelf?: boolean }): void;
  onSignal(signal: InboundCallSignal, context: InboundCall['context']): Promise<void>;
  now?(): number;
  sleep?(ms: number): Promise<void>;
}

export type SignalingClient = ReturnType<typeof createSignalingClient>;

/** Sends call signals to other devices, and decodes those that arrive. */
export function createSignalingClient(ports: SignalingPorts) {
  const { send, warmInviteTargets, onSignal, now = serverTimeNow, sleep = pause } = ports;
  /** The 1:1 calls that this device has received or sent an invite to. */
  const seen = createBoundedSet(SEEN_CALLS_CAPACITY);

  async function say(
    peer: Did,
    messageType: number,
    details: Omit<CallSignalBody, 'ts'> & { ts?: number | undefined },
    meetingGroupId?: Uint8Array,
  ): Promise<number> {
    const { meetingId } = details;
    const isEnd = messageType === CALL_MSG_TYPE.HANGUP || messageType === CALL_MSG_TYPE.CANCEL;
    const mark = isEnd ? hangupTrace(meetingId, 'signal') : () => {};
    mark('start');
    const payload = encodeCallSignal({ ...details, ts: details.ts ?? now() });
    const about = { mt: messageType, mid: callTag(meetingId) };
    const startedAt = now();

    for (let attempt = 0; ; attempt += 1) {
      mark('attempt_start', { attempt });
      try {
        const seq = await send(peer, payload, messageType, meetingGroupId);
        mark('attempt_done', { attempt, seq });
        const ctx = { ...about, peer: callTag(peer, 12), ms: now() - startedAt, attempt };
        pushLog('call', 'info', 'signal sent', { ctx });
        return seq;
      } catch (error) {
        mark('attempt_failed', { attempt });
        if (!isThrottled(error)) {
          const err = messageOf(error).slice(0, 160);
          console.warn(`[signaling] 发送失败 type=${messageType} → ${peer.slice(0, 16)}…:`, err);
          const ctx = { ...about, ms: now() - startedAt, err };
          pushLog('call', 'warn', 'signal send failed', { ctx });
          throw error;
        }
        const delay = THROTTLE_DELAYS_MS[attempt];
        const giveUp = delay === undefined;
        pushLog('call', 'warn', 'signal throttled', { ctx: { ...about, attempt, giveUp } });
        const next = giveUp ? '放弃' : `${delay}ms 后重试`;
        console.warn(`[signaling] RLN 限频 type=${messageType} 第 ${attempt + 1} 次,${next}`);
        if (giveUp) throw error;
        await sleep(delay);
        mark('retry_wait_done', { attempt });
      }
    }
  }

  /**
   * Decodes a received call signal. Returns undefined if it can't be read, or is a repeated invite.
   */
  function read(call: InboundCall): InboundCallSignal | undefined {
    const { messageType, plaintext, peerDid, fromSelf, groupId } = call;
    if (!plaintext) {
      console.warn(`[signaling] 呼叫信令未解密(type=${messageType}),跳过`);
      const ctx = { mt: messageType, peer: callTag(peerDid, 12) };
      pushLog('call', 'warn', 'signal undecrypted', { ctx });
      return undefined;
    }
    const decoded = decodeCallSignal(messageType, plaintext);
    if (!decoded) return undefined;

    const signal = { ...decoded, peerDid, fromSelf, ...(groupId && { groupId }) };
    const { type } = signal;
    const { meetingId, ts, ttlMs } = signal.signal;
    if (type === 'call.hangup' || type === 'call.cancel') {
      hangupTrace(meetingId, 'receive')('decoded', { type, fromSelf });
    }
    if (type !== 'call.invite') return signal;

    const mid = callTag(meetingId);
    if (seen.has(meetingId)) {
      console.log(`[signaling] 重复 invite meeting=${meetingId.slice(0, 8)}…,已忽略`);
      pushLog('call', 'info', 'invite duplicate', { ctx: { mid } });
      return undefined;
    }
    seen.add(meetingId);
    if (!isInviteExpired(signal.signal, now())) return signal;

    console.log(`[signaling] invite 已过期(ts=${ts} ttl=${ttlMs}),转未接`);
    pushLog('call', 'warn', 'invite expired', { ctx: { mid, ageMs: now() - ts, ttlMs } });
    return { ...signal, type: 'call.missed' };
  }

  return {
    /** Forgets which invites have arrived or been sent, because another user signs in. */
    reset: (): void => seen.clear(),

    /**
     * Decodes a received call signal and hands it to `onSignal`. Ignores repeated invites and
     * signals that can't be read. Rejects if `onSignal` fails.
     */
    async handleInboundSettled(call: InboundCall): Promise<void> {
      const signal = read(call);
      if (!signal) return;
      try {
        await onSignal(signal, call.context);
      } catch (error) {
        // An invite that couldn't be handled arrives again, and must not count as a repeat then.
        if (callTypeOf(call.messageType) === 'call.invite') seen.delete(signal.signal.meetingId);
        throw error;
      }
    },

    /**
     * Loads what an invite to the peer will need, so that the peer's phone rings sooner. Never
     * throws.
     */
    warmInvite(peer: Did, options?: { includeSelf?: boolean }): void {
      try {
        warmInviteTargets(peer, options);
      } catch (error) {
        logFailure('[signaling] invite warm-up failed:')(error);
      }
    },

    async invite(
      peer: Did,
      mediaType: MediaType,
      { ttlMs = DEFAULT_INVITE_TTL_MS, ...meeting }: MeetingDetails & { ttlMs?: number },
    ): Promise<number> {
      const type = mediaType === 'video' ? CALL_MSG_TYPE.INVITE_VIDEO : CALL_MSG_TYPE.INVITE_AUDIO;
      // If the peer sends an invite to this same call, it must not ring here.
      seen.add(meeting.meetingId);
      return say(peer, type, { ...meeting, ttlMs, ts: openedAt(meeting) });
    },
    ringing: (peer: Did, meetingId: string): Promise<number> =>
      say(peer, CALL_MSG_TYPE.RINGING, { meetingId }),
    accept: (
      peer: Did,
      meetingId: string,
      deviceId: Uint8Array,
      ts?: number,
      sfuApiUrl?: string,
    ): Promise<number> =>
      say(peer, CALL_MSG_TYPE.ACCEPT, {
        ...{ meetingId, ts, deviceId },
        ...(sfuApiUrl && { sfuApiUrl }),
      }),
    reject: (peer: Did, meetingId: string, reason?: string): Promise<number> =>
      say(peer, CALL_MSG_TYPE.REJECT, { meetingId, reason }),
    busy: (peer: Did, meetingId: string): Promise<number> =>
      say(peer, CALL_MSG_TYPE.BUSY, { meetingId, reason: 'busy' }),
    cancel: (peer: Did, meetingId: string, reason?: string): Promise<number> =>
      say(peer, CALL_MSG_TYPE.CANCEL, { meetingId, reason }),
    hangup: (peer: Did, meetingId: string, durationMs?: number): Promise<number> =>
      say(peer, CALL_MSG_TYPE.HANGUP, { meetingId, durationMs }),
    missed: (peer: Did, meetingId: string): Promise<number> =>
      say(peer, CALL_MSG_TYPE.MISSED, { meetingId }),

    /**
     * Tells the peer how a call ended. Not repeated after an error, because
     * `createCallTerminalRecovery` does that.
     */
    terminal(peer: Did, record: CallTerminal): Promise<number> {
      const isMissed = record.result === CallResult.CALL_RESULT_MISSED;
      const type = isMissed ? CALL_MSG_TYPE.MISSED : CALL_MSG_TYPE.HANGUP;
      return send(peer, CallTerminal.encode(record).finish(), type);
    },

    /**
     * Invites one person to a conference. `groupId` is the conference's group, if the invite names
     * it.
     */
    groupInviteDirect(
      peer: Did,
      mediaType: MediaType,
      meeting: MeetingDetails & { hostDid: Uint8Array; groupId?: string },
    ): Promise<number> {
      const { GROUP_INVITE_VIDEO, GROUP_INVITE_AUDIO } = CALL_GROUP_MSG_TYPE;
      const type = mediaType === 'video' ? GROUP_INVITE_VIDEO : GROUP_INVITE_AUDIO;
      const groupId = meeting.groupId ? hexToBytes(meeting.groupId) : undefined;
      return say(peer, type, { ...meeting, ts: openedAt(meeting) }, groupId);
    },
    groupRekey: (
      peer: Did,
      meetingId: string,
      mms: Uint8Array,
      generation: number,
    ): Promise<number> =>
      say(peer, CALL_GROUP_MSG_TYPE.GROUP_REKEY, { meetingId, mms, generation }),
  };
}

/**
 * When the invite began, by the server's clock. The callees measure the ringing time by that clock,
 * so the invite must carry this time.
 */
const openedAt = ({ inviteWindow }: MeetingDetails): number | undefined =>
  inviteWindow && Number(inviteWindow.startedAtMs);

/** Checks the text of the error, because only that tells why a relay refused a message. */
const isThrottled = (error: unknown): boolean =>
  /rln|rate|limit|429|too many/i.test(messageOf(error));
