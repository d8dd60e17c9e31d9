import type { Did } from '@/lib/did';
import type { SfuKeyProvider } from '@/platform/calls/sfu-media.types';
import type { CallRecord } from '@/services/chat/chat-records';
import type { SfuEndpoint } from '@/services/sfu/sfu-connect';

export type CallPhase =
  | 'idle'
  /** This side rings the other. */
  | 'calling'
  /** The other rings here. */
  | 'ringing'
  /** Answered, but sound doesn't flow yet. */
  | 'connecting'
  | 'connected'
  /** Talking, while the media keys change. */
  | 'rekeying'
  | 'ending'
  | 'ended';

export type CallMediaType = 'audio' | 'video';

/** Where the user accepts a call. */
export type AnswerSource = 'in-app' | 'banner';

export type CallEndResult = CallRecord['result'];

export interface CallParticipant {
  did: Did;
  isLocal: boolean;
  /** Whether the frame keys of this person are known here. */
  hasMms: boolean;
}

/** The 1:1 call of this device. Each change makes a new object, so it may be kept. */
export interface CallState {
  readonly phase: CallPhase;
  /** Empty while there is no call. */
  readonly meetingId: string;
  /** Canonical, or empty while there is no call. */
  readonly peerDid: Did;
  readonly mediaType: CallMediaType;
  readonly isCaller: boolean;
  /** Server time in milliseconds, or 0 while there is no call. */
  readonly startedAt: number;
  /** Of the media keys. */
  readonly generation: number;
  /** Whose frame keys come from the secret of this call. */
  readonly mmsRecipients: ReadonlySet<Did>;
  readonly participants: readonly CallParticipant[];
  /** A second call that waits behind this one. None is ever held: it is answered busy. */
  readonly pendingInvite?: {
    meetingId: string;
    peerDid: Did;
    mediaType: CallMediaType;
    ts: number;
    ttlMs: number;
    over?: 'external' | '1v1';
  };
  /** This side has hung up, so the meeting no longer steers the call. */
  readonly localHangup?: true;
  /** With `localHangup`: the call couldn't be placed, which the user has still to learn. */
  readonly inVain?: true;
  /** Only while ringing and connecting: the answer that is under way. */
  readonly accepting?: AnswerSource;
  /** Only while connecting: the sound of the other side is late. */
  readonly peerSlow?: true;
  /** Why the call failed. Stays until the next call. */
  readonly lastError?: string;
  /** Server time in milliseconds, since when both talk. */
  readonly connectedAt?: number;
}

/** How one call ended, as this device saw it. */
export interface CallEndRecord {
  meetingId: string;
  direction: 'incoming' | 'outgoing';
  result: CallEndResult;
  mediaType: CallMediaType;
  peerDid: Did;
  /** Server time in milliseconds. */
  ts: number;
  /** Time talked, if that is known. */
  durationMs?: number;
  /** This device has answered, so the record is no news to its user. */
  handled?: true;
  /** The message that ended the call, as its notification names it. */
  notificationRef?: string;
}

/** Gets the key provider of a room, and the name under which this device is in it. */
export type KeyProviderHandler = (
  keyProvider: Pick<SfuKeyProvider, 'setKey'>,
  ownIdentity?: string,
) => Promise<void>;

/** What the call still waits for. */
export type AudioPending = 'local_mic' | (string & {});

/** Room and sound of the call, as `runtime/call-runtime-media` makes them. */
export interface CallMediaPort {
  /** Finds the node for a new call. */
  locate(meetingId: string): Promise<SfuEndpoint>;
  prewarm(wsUrl: string, meetingId: string): Promise<unknown>;
  /** Enters the room muted while it rings. Answers whether that worked. */
  standby?(options: { meetingId: string; onKeyProvider: KeyProviderHandler }): Promise<boolean>;
  warmAudio?(meetingId: string): void;
  /** Names who else is in the room, at each change. */
  onParticipantIdentities(listener: (identities: string[]) => void): () => void;
  connect(options: {
    meetingId: string;
    signal: AbortSignal;
    onKeyProvider: KeyProviderHandler;
  }): Promise<unknown>;
  disconnect(): Promise<unknown>;
  /** The caller's microphone has to wait for the answer. */
  audioAfterAnswer: boolean;
  /** Where the system has to hand over the sound first. */
  awaitSystemAudio?(meetingId: string, signal: AbortSignal): Promise<unknown>;
  /** Gets the muted microphone ready. */
  prepareAudio(meetingId: string, signal: AbortSignal): Promise<unknown>;
  /** Ends when sound flows both ways. */
  waitForAudio(
    meetingId: string,
    peerDid: Did,
    signal: AbortSignal,
    onSlow: (waitingFor: AudioPending) => void,
  ): Promise<unknown>;
  openAudio(meetingId: string): unknown;
  silenceAudio(meetingId: string): unknown;
}
