import { serverTimeNow } from '@/core/server-clock';
import { createDeferred, type Deferred } from '@/lib/deferred';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { createSharedRuns } from '@/lib/shared-runs';
import { createSnapshot } from '@/lib/snapshot';

const MAX_AGE_MS = 60_000;
const MAX_AHEAD_MS = 5000;
/** The media server of a meeting is remembered as long as a meeting can last. */
const SERVER_KEPT_MS = 24 * 3600_000;
const CAPACITY = 64;

/** Says which of the user's devices has accepted a meeting's invite, or has started the meeting. */
export interface MeetingAnswer {
  meetingId: string;
  /** The id of the device that has answered, as 32 hex digits in lower case. */
  deviceId: string;
  /** When the device in `deviceId` accepted the invite or started the meeting, in server time. */
  ts: number;
  /** The address of the meeting's media server. */
  apiUrl?: string;
}

interface AnswerStore {
  get(key: string): Promise<unknown>;
  set(key: string, value: unknown): Promise<void>;
}

type SendAnswer = (peer: Did, meetingId: string, apiUrl?: string) => Promise<unknown>;
type AskOwnDevices = () => Promise<void>;

/**
 * Stops an invite from ringing after another device of the user has answered it. If several devices
 * have answered, the earliest answer counts.
 *
 * The answers also name the meeting's media server, so that no device signs a join request for
 * another server. Anyone who holds such a request can act in the meeting as this user, even as the
 * host. A device that has just signed in missed the earlier answers, so it asks for them.
 */
export function createMeetingAnswers() {
  const answers = createSnapshot<ReadonlyMap<string, MeetingAnswer>>(new Map());
  const inTurn = createQueue();
  let owner = { did: '', deviceId: '' };
  let store: AnswerStore | undefined;
  let send: SendAnswer | undefined;
  let askOwnDevices: AskOwnDevices | undefined;
  /**
   * Whether this device has just signed in, and hasn't asked the user's other devices yet which
   * meetings they have joined.
   */
  let isNew = false;
  const asking = createSharedRuns<void>();
  /** Resolves when the user's saved answers to meeting invites are loaded. Undefined afterwards. */
  let loading: Deferred<void> | undefined = createDeferred();

  /**
   * The storage key of the list that tells which of the user's devices has answered which invite.
   * It contains the device id, so that `removeOwned` deletes the list when a new device replaces
   * this one.
   */
  const keyOfOwner = (): string => `conference-answers:v1:${owner.deviceId}`;

  function endLoading(): void {
    loading?.resolve();
    loading = undefined;
  }

  function save(): void {
    const target = store;
    // A new device saves no answers to invites until it has asked the user's other devices for
    // theirs. If the app ends before that, the next start finds no saved list and asks them.
    if (!target || isNew) return;
    const key = keyOfOwner();
    const list = [...answers.get().values()];
    inTurn(() => target.set(key, list)).catch(logFailure('[conference-answer] persist failed:'));
  }

  function rememberMeetingAnswer(answer: MeetingAnswer, now = serverTimeNow()): void {
    if (!owner.did || !isMeetingAnswer(answer)) return;
    if (answer.ts > now + MAX_AHEAD_MS || !isKept(answer, now)) return;

    const { meetingId, deviceId, ts, apiUrl } = answer;
    const kept = new Map([...answers.get()].filter(([, held]) => isKept(held, now)));
    const held = kept.get(meetingId);
    const isEarlier = held && (held.ts < ts || (held.ts === ts && held.deviceId <= deviceId));
    if (isEarlier && isRecent(held, now)) return;

    kept.set(meetingId, { meetingId, deviceId, ts, ...(apiUrl && { apiUrl }) });
    answers.set(new Map([...kept].slice(-CAPACITY)));
    save();
  }

  /**
   * Which device of this user has joined the meeting, if that was in the last minute and not before
   * `since`.
   */
  function meetingAnswer(
    meetingId: string,
    since: number,
    now = serverTimeNow(),
  ): MeetingAnswer | null {
    const answer = answers.get().get(meetingId);
    return answer && answer.ts >= since && isRecent(answer, now) ? answer : null;
  }

  async function ask(): Promise<void> {
    const asker = owner;
    await askOwnDevices?.();
    if (owner !== asker) throw new Error('another identity has signed in');
    isNew = false;
    save();
  }

  /**
   * Asks the user's other devices for the servers of their meetings, if this device has just signed
   * in. Resolves when they have had time to answer.
   */
  async function learnMeetingServers(): Promise<void> {
    if (isNew) await asking.run('', ask);
  }

  return {
    /**
     * Forgets which meeting invites the former user has answered. Both arguments are empty while
     * nobody is signed in.
     */
    bindMeetingAnswers(did: Did, deviceId: string): void {
      if (did === owner.did && deviceId === owner.deviceId) return;
      owner = { did, deviceId };
      isNew = false;
      asking.forgetAll();
      answers.set(new Map());
      if (did) loading ??= createDeferred();
      else endLoading();
    },

    /**
     * Loads from this device's storage which invites the user's devices have answered, and saves
     * later answers there. `signedInAt` shows whether this device is so new that it must ask the
     * others for theirs. Never rejects.
     */
    async restoreMeetingAnswers(answerStore: AnswerStore, signedInAt = 0): Promise<void> {
      store = answerStore;
      const restored = owner;
      const key = keyOfOwner();
      try {
        const saved = await inTurn(() => answerStore.get(key));
        if (owner !== restored) return;
        // Whether this device signed in so recently that it may not know of a running meeting. No
        // meeting lasts longer than a day.
        isNew = saved === null && serverTimeNow() - signedInAt < SERVER_KEPT_MS;
        if (!Array.isArray(saved)) return;
        for (const answer of saved) rememberMeetingAnswer(answer);
      } catch (error) {
        logFailure('[conference-answer] restore failed:')(error);
      } finally {
        if (owner === restored) endLoading();
      }
    },

    /** Waits until this device has finished saving the user's answers to meeting invites. */
    flushMeetingAnswers: (): Promise<void> => inTurn(async () => {}),

    rememberMeetingAnswer,

    /**
     * Notes another device's answer to a meeting's invite, if that device has sent it itself and
     * belongs to this user. The caller must have verified who sent it.
     */
    rememberAuthenticatedMeetingAnswer(
      answer: MeetingAnswer,
      senderDid: Did,
      senderDeviceId: string,
    ): void {
      if (senderDid === owner.did && answer.deviceId === senderDeviceId) {
        rememberMeetingAnswer(answer);
      }
    },

    meetingAnswer,

    learnMeetingServers,

    /**
     * Returns the address of the media server of a meeting that the user takes part in, and
     * undefined for other meetings. If this device has just signed in, it asks the user's other
     * devices for the address, and fails if it can't.
     */
    async meetingServer(meetingId: string): Promise<string | undefined> {
      const known = () => answers.get().get(meetingId)?.apiUrl;
      if (!known()) {
        await loading?.promise;
        await learnMeetingServers();
      }
      return known();
    },

    /** The meetings that the user has joined on this device. */
    ownMeetings: (): MeetingAnswer[] =>
      [...answers.get().values()].filter(
        ({ deviceId, apiUrl }) => apiUrl && deviceId === owner.deviceId,
      ),

    answeredOnOtherDevice(meetingId: string, since: number, now?: number): boolean {
      const answer = meetingAnswer(meetingId, since, now);
      return answer !== null && answer.deviceId !== owner.deviceId;
    },

    /**
     * Forgets an answer that the user gave to the meeting before `time`, so that a newer invite
     * rings.
     */
    forgetMeetingAnswerBefore(meetingId: string, time: number): void {
      const held = answers.get().get(meetingId);
      if (!held || held.ts >= time) return;
      answers.set(new Map([...answers.get()].filter(([other]) => other !== meetingId)));
    },

    subscribeMeetingAnswers: answers.subscribe,

    bindMeetingAnswerSender(sender: SendAnswer, asker: AskOwnDevices): void {
      send = sender;
      askOwnDevices = asker;
    },

    /** Tells the user's other devices that this one has accepted an invite or started a meeting. */
    async sendMeetingAnswer(...answer: Parameters<SendAnswer>): Promise<unknown> {
      if (!send) throw new Error('meeting answer sender unavailable');
      return send(...answer);
    },
  };
}

const isRecent = ({ ts }: MeetingAnswer, now: number): boolean => now - ts <= MAX_AGE_MS;

const isKept = ({ ts, apiUrl }: MeetingAnswer, now: number): boolean =>
  now - ts <= (apiUrl ? SERVER_KEPT_MS : MAX_AGE_MS);

/** Checks the value's whole shape, because answers are also read from storage. */
function isMeetingAnswer(value: unknown): value is MeetingAnswer {
  const { meetingId, deviceId, ts, apiUrl = '' } = Object(value);
  return (
    typeof apiUrl === 'string' &&
    typeof meetingId === 'string' &&
    meetingId !== '' &&
    typeof deviceId === 'string' &&
    /^[0-9a-f]{32}$/.test(deviceId) &&
    Number.isFinite(ts)
  );
}

export const {
  bindMeetingAnswers,
  restoreMeetingAnswers,
  flushMeetingAnswers,
  rememberMeetingAnswer,
  rememberAuthenticatedMeetingAnswer,
  answeredOnOtherDevice,
  meetingAnswer,
  learnMeetingServers,
  meetingServer,
  ownMeetings,
  forgetMeetingAnswerBefore,
  subscribeMeetingAnswers,
  bindMeetingAnswerSender,
  sendMeetingAnswer,
} = createMeetingAnswers();
