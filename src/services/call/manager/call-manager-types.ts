import type { Did } from '@/lib/did';
import type { SfuKeyProvider } from '@/platform/calls/sfu-media.types';
import type { CallRecord } from '@/services/chat/chat-records';
import type { SfuEndpoint } from '@/services/sfu/sfu-connect';

export type CallPhase =
  | 'idle'
  /** The peer's phone rings. */
  | 'calling'
  /** This phone rings. */
  | 'ringing'
  /** The call was answered, but no sound flows yet. */
  | 'connecting'
  | 'connected'
  /** The call is connected while its media keys are being replaced. */
  | 'rekeying'
  | 'ending'
  | 'ended';

export type CallMediaType = 'audio' | 'video';

/** Where the user tapped "accept". */
export type AnswerSource = 'in-app' | 'banner';

export type CallEndResult = CallRecord['result'];

export interface CallParticipant {
  did: Did;
  isLocal: boolean;
  /** Whether this device has the keys for this person's sound and picture. */
  hasMms: boolean;
}

/** The state of the 1:1 call. Each change creates a new object, so old states can be kept. */
export interface CallState {
  readonly phase: CallPhase;
  /** Empty while there is no call. */
  readonly meetingId: string;
  /** The peer's DID, in the form that `canonicalDid` returns. Empty while there is no call. */
  readonly peerDid: Did;
  readonly mediaType: CallMediaType;
  readonly isCaller: boolean;
  /**
   * When the user called, or this device began to ring: server time in milliseconds. 0 while there
   * is no call.
   */
  readonly startedAt: number;
  /** The current generation of the media keys. */
  readonly generation: number;
  /** Who has the secret of the call's media keys: the user and the peer. */
  readonly mmsRecipients: ReadonlySet<Did>;
  readonly participants: readonly CallParticipant[];
  /**
   * A second call that waits. The call view could show it, but it is never set, because a second
   * caller gets a busy signal.
   */
  readonly pendingInvite?: {
    meetingId: string;
    peerDid: Did;
    mediaType: CallMediaType;
    ts: number;
    ttlMs: number;
    over?: 'external' | '1v1';
  };
  /** The user has hung up, so events of the meeting no longer change the call. */
  readonly localHangup?: true;
  /**
   * The app itself has ended the call, because it failed or nobody answered. The user must be told.
   */
  readonly endedByApp?: true;
  /** Set while an answer is being sent, in the phases "ringing" and "connecting". */
  readonly accepting?: AnswerSource;
  /** Set in the phase "connecting" if the peer's sound is late. */
  readonly peerSlow?: true;
  /** Why the last call failed. Kept until the next call begins. */
  readonly lastError?: string;
  /** When both sides were connected, as server time in milliseconds. */
  readonly connectedAt?: number;
}

/** How one call ended, as this device saw it. */
export interface CallEndRecord {
  meetingId: string;
  direction: 'incoming' | 'outgoing';
  result: CallEndResult;
  mediaType: CallMediaType;
  peerDid: Did;
  /** When the call ended, as server time in milliseconds. */
  ts: number;
  /** How long the call was connected, in milliseconds. Missing if unknown. */
  durationMs?: number;
  /** Set if the user answered on this device. The call then doesn't count as unread. */
  handled?: true;
  /**
   * The id of the message in which the peer reported the call's end. A push for it has the same id,
   * so the user is notified only once.
   */
  notificationRef?: string;
}

/**
 * Called before this device enters a room, to set the keys that encrypt the participants' sound and
 * pictures. `ownIdentity` is this device's name in the room.
 */
export type KeyProviderHandler = (
  keyProvider: Pick<SfuKeyProvider, 'setKey'>,
  ownIdentity?: string,
) => Promise<void>;

/** What is still missing before the call counts as connected. */
export type AudioPending = 'local_mic' | (string & {});

/** Room and sound of the call. `runtime/call-runtime-media` implements it. */
export interface CallMediaPort {
  /** Finds the media server for a new call. */
  locate(meetingId: string): Promise<SfuEndpoint>;
  prewarm(wsUrl: string, meetingId: string): Promise<unknown>;
  /**
   * Enters the room of an incoming call muted while it still rings. Resolves to whether that
   * worked.
   */
  standby?(options: { meetingId: string; onKeyProvider: KeyProviderHandler }): Promise<boolean>;
  warmAudio?(meetingId: string): void;
  /** Reports who else is in the room, after each change. Returns the function that stops it. */
  onParticipantIdentities(listener: (identities: string[]) => void): () => void;
  connect(options: {
    meetingId: string;
    signal: AbortSignal;
    onKeyProvider: KeyProviderHandler;
  }): Promise<unknown>;
  disconnect(): Promise<unknown>;
  /** Whether the caller's microphone may only start after the peer has answered. */
  audioAfterAnswer: boolean;
  /** Waits until the system's call screen hands over the sound. Missing on systems without one. */
  awaitSystemAudio?(meetingId: string, signal: AbortSignal): Promise<unknown>;
  /** Opens the microphone muted, so that it can be used at once later. */
  prepareAudio(meetingId: string, signal: AbortSignal): Promise<unknown>;
  /** Resolves when sound flows in both directions. */
  waitForAudio(
    meetingId: string,
    peerDid: Did,
    signal: AbortSignal,
    onSlow: (waitingFor: AudioPending) => void,
  ): Promise<unknown>;
  openAudio(meetingId: string): unknown;
  silenceAudio(meetingId: string): unknown;
}
