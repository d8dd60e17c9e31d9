import type { Did } from '@/lib/did';
import type { SfuKeyProvider } from '@/platform/calls/sfu-media.types';
import type { CallRecord } from '@/services/chat/chat-records';
import type { SfuEndpoint } from '@/services/sfu/sfu-connect';

export type CallPhase =
  | 'idle'
  /** The user is calling, and the peer hasn't answered yet. */
  | 'calling'
  /** This phone rings. */
  | 'ringing'
  /** The call was answered, but no sound flows yet. */
  | 'connecting'
  | 'connected'
  /** Not used yet. Could mean that a connected call is replacing its media keys. */
  | 'rekeying'
  | 'ending'
  | 'ended';

export type CallMediaType = 'audio' | 'video';

/**
 * Where the user tapped "accept". A "banner" is the call's notification or the system's call
 * screen.
 */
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
  /**
   * The user has ended the call, or the app couldn't place it. From then on, events of the meeting
   * no longer change the call.
   */
  readonly localHangup?: true;
  /** The app itself has ended the call, because it couldn't place it. The user must be told. */
  readonly endedByApp?: true;
  /** Where the user accepted the call. Set from then until the call is connected. */
  readonly accepting?: AnswerSource;
  /** Set in the phase "connecting" if the peer's sound is late. */
  readonly peerSlow?: true;
  /** Why the last call failed. Kept until the next call begins. */
  readonly lastError?: string;
  /** When both sides were connected, as server time in milliseconds. */
  readonly connectedAt?: number;
}

/** How one call ended, for the chat history. */
export interface CallEndRecord {
  meetingId: string;
  direction: 'incoming' | 'outgoing';
  result: CallEndResult;
  mediaType: CallMediaType;
  peerDid: Did;
  /**
   * When the call ended, as server time in milliseconds. If its invite came too late, this may be
   * when the call began.
   */
  ts: number;
  /**
   * How long the call was connected, in milliseconds. Missing or 0 if it never was, or if unknown.
   */
  durationMs?: number;
  /** Set if the user answered on this device. The call then doesn't count as unread. */
  handled?: true;
  /**
   * The id of the message that reported the call's end, or of an invite that came too late. A push
   * for it has the same id, so the user is notified only once.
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
  /**
   * Not implemented yet. Would wait until the system's call screen lets the app use the phone's
   * audio.
   */
  awaitSystemAudio?(meetingId: string, signal: AbortSignal): Promise<unknown>;
  /** Opens the microphone muted, so that it can be used at once later. */
  prepareAudio(meetingId: string, signal: AbortSignal): Promise<unknown>;
  /**
   * Resolves when this device sends and receives sound. Both sides stay silent until `openAudio`.
   */
  waitForAudio(
    meetingId: string,
    peerDid: Did,
    signal: AbortSignal,
    onSlow: (waitingFor: AudioPending) => void,
  ): Promise<unknown>;
  openAudio(meetingId: string): unknown;
  silenceAudio(meetingId: string): unknown;
}
