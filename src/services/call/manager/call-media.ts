import { createDeferred } from '@/lib/deferred';
import { canonicalDid, type Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import type { CallTerminalRecovery } from '@/services/call/runtime/call-terminal-recovery';
import { measureCallStep } from '@/services/call-media/call-step-timing';
import { type MediaCrypto, meetingIdBytes } from '@/services/call-media/media-crypto';
import { didOfIdentity, isDeviceIdentity } from '@/services/call-media/participant-identity';
import type { OneToOneMeetings } from '@/services/meeting/one-to-one-meetings';
import { goOn, logConnectStage } from './call-log';
import { unreachableReason } from './call-manager-limits';
import type {
  AudioPending,
  CallMediaPort,
  CallState,
  KeyProviderHandler,
} from './call-manager-types';
import type { CallQueue } from './call-queue';
import type { CallTimers } from './call-timers';
import type { CurrentCall } from './current-call';
import type { FinishCall } from './finish-call';
import { attemptSfu } from './sfu-attempts';

interface CallMediaPorts {
  selfDid: Did;
  call: CurrentCall;
  queue: CallQueue;
  timers: CallTimers;
  media: CallMediaPort;
  meetings: Pick<OneToOneMeetings, 'snapshot'>;
  recovery: Pick<CallTerminalRecovery, 'noteSound'>;
  crypto: Pick<MediaCrypto, 'remember' | 'mmsOf' | 'senderKeys' | 'inject' | 'clear'>;
  startDevices(state: CallState): Promise<void>;
  finish: FinishCall;
}

/** The steps that bring this device into a call's room, with an open but muted microphone. */
interface Preparation {
  meetingId: string;
  abort: AbortController;
  /**
   * Settles when the server has let this device in or all attempts have failed. Sound follows
   * later.
   */
  room: Promise<void>;
  done: Promise<void>;
  /** Whether the microphone may only start after the peer has answered. */
  audioDeferred: boolean;
}

export type CallMedia = ReturnType<typeof createCallMedia>;

/**
 * Sound and picture of the call. "Devices" are microphone and loudspeaker:
 *
 *   dial or answer → room, with its media keys → muted microphone ─┐
 *                                                 answered ────────┴→ devices → sound both ways
 */
export function createCallMedia(ports: CallMediaPorts) {
  const { selfDid, call, queue, timers, media, meetings, recovery } = ports;
  const { crypto, startDevices, finish } = ports;
  let preparation: Preparation | undefined;
  let keyProvider: Parameters<KeyProviderHandler>[0] | undefined;
  /**
   * The devices whose media keys were already passed to `keyProvider`, by their names in the room.
   */
  const served = new Set<string>();
  /** The meeting id of the call for which `startConnecting` has already run. */
  let connecting = '';

  /**
   * Enters the room, and opens the microphone after `beforeAudio`. Opening it blocks the thread for
   * a while, which would delay the caller's invite.
   */
  function prepare(beforeAudio?: Promise<unknown>): Preparation {
    const { meetingId, phase, isCaller } = call.get();
    if (preparation?.meetingId === meetingId) return preparation;

    const abort = new AbortController();
    const { signal } = abort;
    const aborted = new Promise<void>((resolve) => {
      signal.addEventListener('abort', () => resolve());
    });
    const startedAt = nowMonotonic();
    const elapsed = () => ({ ms: Math.round(nowMonotonic() - startedAt) });
    const audioDeferred = media.audioAfterAnswer && isCaller && phase === 'calling';
    const isLive = () => !signal.aborted && call.get().meetingId === meetingId;
    const checkLive = () => {
      if (!isLive()) throw new Error('call preparation canceled');
    };

    const present = createDeferred<void>();
    const unsubscribe = media.onParticipantIdentities((identities) => {
      present.resolve();
      void serveDevices(meetingId, identities);
    });
    signal.addEventListener('abort', unsubscribe);

    const onKeyProvider = giveKeys(meetingId, checkLive);
    const connect = () => media.connect({ meetingId, signal, onKeyProvider });
    const enterRoom = async () => {
      logConnectStage(meetingId, 'room_start');
      await attemptSfu({ name: 'room', meetingId, isWanted: isLive, signal, run: connect });
      checkLive();
      logConnectStage(meetingId, 'room_connected', elapsed());
    };
    const getReady = async () => {
      await room;
      if (!audioDeferred) {
        await Promise.race([beforeAudio, aborted]);
        checkLive();
        await media.awaitSystemAudio?.(meetingId, signal);
        checkLive();
        await media.prepareAudio(meetingId, signal);
        checkLive();
      }
      logConnectStage(meetingId, 'room_ready', elapsed());
    };
    const room = enterRoom();
    const done = getReady();
    done.catch((error) => {
      logFailure('[call] room preparation failed:')(error);
      const fields = { ...elapsed(), canceled: signal.aborted };
      logConnectStage(meetingId, 'room_failed', fields, 'warn');
    });

    const entered = Promise.race([room, present.promise]);
    // Prevents an error about an unhandled rejection: the callee never awaits this promise, and
    // `done` reports the same failure.
    entered.catch(() => {});

    preparation = {
      meetingId,
      abort,
      room: entered,
      done,
      audioDeferred,
    };
    return preparation;
  }

  /** Passes the current media keys of all participants to a room. */
  function giveKeys(meetingId: string, checkLive: () => void): KeyProviderHandler {
    const { generation, mmsRecipients } = call.get();
    const mms = crypto.mmsOf(generation);

    return async (provider, ownIdentity) => {
      checkLive();
      // Each new attempt to enter the room has a new key provider, which needs the keys of all
      // devices again.
      if (provider !== keyProvider) served.clear();
      keyProvider = provider;
      if (!mms) {
        console.warn('[call] 缺 MMS,跳过 K_send 注入 —— 双方画面都会冻住');
        return;
      }
      const id = meetingIdBytes(meetingId);
      for (const [did, key] of crypto.senderKeys(mms, id, [...mmsRecipients], generation)) {
        checkLive();
        await crypto.inject(provider, did, key, did === selfDid ? ownIdentity : undefined);
      }
    };
  }

  /**
   * Sets the media keys of participants whose name in the room contains a device id. Each device
   * uses the key of its user.
   */
  async function serveDevices(meetingId: string, identities: readonly string[]): Promise<void> {
    const { generation, mmsRecipients } = call.get();
    const mms = crypto.mmsOf(generation);
    if (!keyProvider || !mms || !call.isCurrent(meetingId)) return;

    for (const identity of identities) {
      if (!isDeviceIdentity(identity) || served.has(identity)) continue;
      try {
        const did = canonicalDid(didOfIdentity(identity));
        if (!mmsRecipients.has(did)) continue;
        served.add(identity);
        const key = crypto.senderKeys(mms, meetingIdBytes(meetingId), [did], generation).get(did);
        if (key) await crypto.inject(keyProvider, did, key, identity);
      } catch (error) {
        served.delete(identity);
        logFailure('[call] 设备级身份补登记 K_send 失败:')(error);
      }
    }
  }

  async function connect({ done, abort, audioDeferred }: Preparation): Promise<void> {
    const { signal } = abort;
    const { meetingId, peerDid } = call.get();
    await done;
    if (audioDeferred && !signal.aborted) await media.prepareAudio(meetingId, signal);
    if (signal.aborted) return;
    await measureCallStep(meetingId, 'devices_startup', () => startDevices(call.get()));
    if (signal.aborted) return;
    await measureCallStep(meetingId, 'audio_ready_wait', () =>
      media.waitForAudio(meetingId, peerDid, signal, (pending) => noteSlow(meetingId, pending)),
    );
    await queue('audio ready', async () => {
      if (signal.aborted || !call.isIn(meetingId, 'connecting')) return;
      media.openAudio(meetingId);
      timers.stopConnecting();
      void recovery.noteSound(meetingId).catch(goOn);
      logConnectStage(meetingId, 'audio_ready_timer_started');
      const connectedAt = Number(meetings.snapshot(meetingId)?.connectedAtMs ?? 0) || undefined;
      const participants = [...call.get().mmsRecipients].map((did) => {
        return { did, isLocal: did === selfDid, hasMms: true };
      });
      call.patch({ phase: 'connected', connectedAt, participants });
    });
  }

  function noteSlow(meetingId: string, waitingFor: AudioPending): void {
    logConnectStage(meetingId, 'audio_wait_slow', { waitingFor }, 'warn');
    if (waitingFor === 'local_mic') return;
    void queue('audio slow', async () => {
      if (call.isIn(meetingId, 'connecting')) call.patch({ peerSlow: true });
    });
  }

  const cancel = (): void => preparation?.abort.abort();

  function forgetKeys(): void {
    crypto.clear();
    keyProvider = undefined;
    served.clear();
  }

  return {
    prepare,
    giveKeys,
    rememberSecret: crypto.remember,

    /** Completes the connection after the call was answered. Runs only once for each call. */
    startConnecting(): void {
      const { meetingId } = call.get();
      if (connecting === meetingId) return;
      connecting = meetingId;
      call.patch({ phase: 'connecting' });
      const preparation = prepare();
      timers.startConnecting(meetingId);
      connect(preparation).catch((error) =>
        queue('media failed', async () => {
          logFailure('[call] media readiness failed:')(error);
          const isOver = preparation.abort.signal.aborted || !call.isIn(meetingId, 'connecting');
          if (isOver) return;
          const lastError = unreachableReason(error) ?? messageOf(error);
          await finish({ result: 'failed', lastError });
        }),
      );
    },

    /** Turns off the microphone and the other person's sound. Returns false if that failed. */
    silence(meetingId: string): boolean {
      try {
        media.silenceAudio(meetingId);
        return true;
      } catch (error) {
        logFailure('[call] terminal audio silence failed:')(error);
        return false;
      }
    },

    cancel,

    /**
     * Leaves the room if `prepare` has run. A callee who hasn't answered may be in the room without
     * it, and leaves when the call's meeting is closed.
     */
    async stop(mark: (stage: string) => void): Promise<void> {
      const stopped = preparation;
      cancel();
      connecting = '';
      await stopped?.done.catch(() => {});
      preparation = undefined;
      if (!stopped) return;
      mark('media_start');
      await media.disconnect().catch(goOn);
      mark('media_done');
    },

    forgetKeys,

    reset(): void {
      cancel();
      preparation = undefined;
      connecting = '';
      forgetKeys();
    },
  };
}
