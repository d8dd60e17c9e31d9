import { serverTimeNow } from '@/core/server-clock';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { createSnapshot } from '@/lib/snapshot';

const MAX_AGE_MS = 60_000;
const MAX_AHEAD_MS = 5000;
/** The server of a meeting is remembered for as long as the meeting may last. */
const SERVER_KEPT_MS = 24 * 3600_000;
const CAPACITY = 64;

/** A device of the signed-in identity has answered a meeting's invite, or has begun the meeting. */
export interface MeetingAnswer {
  meetingId: string;
  /** 32 lower-case hex digits. */
  deviceId: string;
  /** In server time. */
  ts: number;
  /** Of the server at which the meeting is held. */
  apiUrl?: string;
}

interface AnswerStore {
  get(key: string): Promise<unknown>;
  set(key: string, value: unknown): Promise<void>;
}

type SendAnswer = (peer: Did, meetingId: string, apiUrl?: string) => Promise<unknown>;

/**
 * Keeps an invite from ringing on after another device has answered it. Of several answers to one
 * meeting the earliest counts.
 *
 * Whoever has this identity's signed way into a meeting can act there in its name, also as the host. So
 * the answers also say at which server the meeting is, and no device signs one for another.
 */
export function createMeetingAnswers() {
  const answers = createSnapshot<ReadonlyMap<string, MeetingAnswer>>(new Map());
  const inTurn = createQueue();
  let owner = { did: '', deviceId: '' };
  let store: AnswerStore | undefined;
  let send: SendAnswer | undefined;

  const keyOfOwner = (): string => `conference-answers:v1:${owner.did}:${owner.deviceId}`;

  function save(): void {
    const target = store;
    if (!target) return;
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

  /** Given since that time, by any device. */
  function meetingAnswer(
    meetingId: string,
    since: number,
    now = serverTimeNow(),
  ): MeetingAnswer | null {
    const answer = answers.get().get(meetingId);
    return answer && answer.ts >= since && isRecent(answer, now) ? answer : null;
  }

  return {
    /** Two empty texts while nobody is signed in. */
    bindMeetingAnswers(did: Did, deviceId: string): void {
      if (did === owner.did && deviceId === owner.deviceId) return;
      owner = { did, deviceId };
      answers.set(new Map());
    },

    /** From now on answers are kept there. Never fails. */
    async restoreMeetingAnswers(answerStore: AnswerStore): Promise<void> {
      store = answerStore;
      const restored = owner;
      const key = keyOfOwner();
      try {
        const saved = await inTurn(() => answerStore.get(key));
        if (owner !== restored || !Array.isArray(saved)) return;
        for (const answer of saved) rememberMeetingAnswer(answer);
      } catch (error) {
        logFailure('[conference-answer] restore failed:')(error);
      }
    },

    /** Resolves once the answers so far are stored. */
    flushMeetingAnswers: (): Promise<void> => inTurn(async () => {}),

    rememberMeetingAnswer,

    /** For an answer from the relay, whose sender was verified. */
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

    /** The server of a meeting in which this identity takes part, as far as is known here. */
    meetingServer: (meetingId: string): string | undefined => answers.get().get(meetingId)?.apiUrl,

    answeredOnOtherDevice(meetingId: string, since: number, now?: number): boolean {
      const answer = meetingAnswer(meetingId, since, now);
      return answer !== null && answer.deviceId !== owner.deviceId;
    },

    /** An invite that came after the answer may ring again. */
    forgetMeetingAnswerBefore(meetingId: string, time: number): void {
      const held = answers.get().get(meetingId);
      if (!held || held.ts >= time) return;
      answers.set(new Map([...answers.get()].filter(([other]) => other !== meetingId)));
    },

    subscribeMeetingAnswers: answers.subscribe,

    bindMeetingAnswerSender(sender: SendAnswer): void {
      send = sender;
    },

    /** Tells the identity's other devices. */
    async sendMeetingAnswer(...answer: Parameters<SendAnswer>): Promise<unknown> {
      if (!send) throw new Error('meeting answer sender unavailable');
      return send(...answer);
    },
  };
}

const isRecent = ({ ts }: MeetingAnswer, now: number): boolean => now - ts <= MAX_AGE_MS;

const isKept = ({ ts, apiUrl }: MeetingAnswer, now: number): boolean =>
  now - ts <= (apiUrl ? SERVER_KEPT_MS : MAX_AGE_MS);

/** Answers also come from storage. */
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
  meetingServer,
  forgetMeetingAnswerBefore,
  subscribeMeetingAnswers,
  bindMeetingAnswerSender,
  sendMeetingAnswer,
} = createMeetingAnswers();
