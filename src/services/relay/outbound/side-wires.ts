import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import type * as MeetingAnswers from '@/services/call/signals/meeting-answers';
import type { MeetingAnswer } from '@/services/call/signals/meeting-answers';
import type { SignalingClient } from '@/services/call/signals/signaling-client';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { encodeArrivalNotice, encodeMyGroupsSyncNotice } from '@/services/relay/account-sync';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import type { SendPlaintext } from '@/services/relay/plaintext-sender';
import { CALL_MSG_TYPE, MSG_TYPE } from '@/services/wire/message-types';

/**
 * The pauses before each attempt to tell the user's other devices that this one has joined a
 * meeting.
 */
const ANSWER_DELAYS_MS = [0, 500, 1500];
/**
 * How long this device tries to tell the user's other devices that it has joined a meeting. By
 * then, they have stopped ringing.
 */
const ANSWER_TTL_MS = 60_000;
/**
 * A device that has just signed in asks the user's other devices about their meetings, and waits
 * this long for the answers.
 */
const ARRIVAL_MS = 6_000;

export interface SideWiresPorts {
  account: Pick<RunningAccount, 'session' | 'sameAccount'>;
  meetingAnswers: Pick<typeof MeetingAnswers, 'rememberMeetingAnswer' | 'ownMeetings'>;
  signaling: Pick<SignalingClient, 'accept'>;
  sendPlaintext: SendPlaintext;
  sleep?(ms: number): Promise<void>;
}

export type SideWires = ReturnType<typeof createSideWires>;

/** Sends notices between the user's devices, and signals of calls and meetings. */
export function createSideWires(ports: SideWiresPorts) {
  const { account, meetingAnswers, signaling, sendPlaintext, sleep = pause } = ports;

  async function sendAnswer(
    own: DeviceSession,
    target: Did,
    { meetingId, ts, apiUrl }: MeetingAnswer,
  ): Promise<unknown> {
    const startedAt = serverTimeNow();
    let failure: unknown;
    for (const delay of ANSWER_DELAYS_MS) {
      await sleep(delay);
      if (!account.sameAccount(own) || serverTimeNow() - startedAt > ANSWER_TTL_MS) {
        throw new Error('conference answer: account changed or answer expired');
      }
      try {
        return await signaling.accept(target, meetingId, hexToBytes(own.deviceId), ts, apiUrl);
      } catch (error) {
        failure = error;
        logFailure('[conference-answer] send failed', { meeting: meetingId, delay })(error);
      }
    }
    throw failure;
  }

  return {
    /**
     * Tells the user's other devices that this one has joined the meeting, and on which server, so
     * that they stop ringing. `target` is the user's own DID.
     */
    async answerConference(target: Did, meetingId: string, apiUrl?: string): Promise<unknown> {
      const own = account.session();
      if (!own) throw new Error('conference answer: no device session');
      const { deviceId } = own;
      const answer = { meetingId, ts: serverTimeNow(), deviceId, ...(apiUrl && { apiUrl }) };
      meetingAnswers.rememberMeetingAnswer(answer);
      return sendAnswer(own, target, answer);
    },

    /**
     * Tells the user's other devices which meetings this one has joined, and on which servers.
     * Called when one of them has just signed in.
     */
    async repeatMeetingAnswers(): Promise<void> {
      const own = account.session();
      if (!own) return;
      await Promise.all(
        meetingAnswers.ownMeetings().map((answer) => sendAnswer(own, own.did, answer)),
      );
    },

    /**
     * Asks the user's other devices which meetings they have joined. Resolves when they have had
     * time to tell, or at once if there are no other devices.
     */
    async askForMeetingAnswers(): Promise<void> {
      const own = account.session();
      if (!own) throw new Error('meeting answers: no device session');
      const options = { messageType: MSG_TYPE.ACCOUNT_SYNC };
      if (await sendPlaintext(own.did, encodeArrivalNotice(), options)) await sleep(ARRIVAL_MS);
    },

    /** Tells the user's other devices that the user has joined or created a group. Never fails. */
    async sendMyGroupsSyncNotice(): Promise<void> {
      const own = account.session();
      if (!own) return;
      const notice = encodeMyGroupsSyncNotice();
      try {
        await sendPlaintext(own.did, notice, { messageType: MSG_TYPE.ACCOUNT_SYNC });
        console.log('[relay-service] ✓ 已通知本账号其它设备:群索引有变');
      } catch (error) {
        logFailure('[relay-service] 群索引变更通知发送失败(其它设备下次冷启动对账):')(error);
      }
    },

    /**
     * Encrypts a signal of a call or conference, which the media server delivers instead of a
     * relay. Only the given device can decrypt it, or all of the peer's devices if none is given or
     * this phone has no session with it.
     */
    async prepareMeetingEnvelope(
      peer: Did,
      plaintext: Uint8Array,
      deviceId?: Uint8Array,
    ): Promise<Uint8Array> {
      const seal = async (deviceHex?: string) => {
        let sealed: Uint8Array | undefined;
        const envelopeSink = (bundle: Uint8Array) => {
          sealed = bundle;
        };
        const messageType = CALL_MSG_TYPE.RINGING;
        // The media server delivers this call signal only to the peer. A copy for the user's other
        // devices would never arrive, and the next messages to them would wait for it.
        const options = { messageType, peerOnly: true, envelopeSink, deviceHex };
        await sendPlaintext(peer, plaintext, options);
        return sealed;
      };
      const forDevice = deviceId?.length ? await seal(bytesToHex(deviceId)) : undefined;
      const bundle = forDevice ?? (await seal());
      if (!bundle) throw new Error('meeting envelope: no eligible devices');
      return bundle;
    },
  };
}
