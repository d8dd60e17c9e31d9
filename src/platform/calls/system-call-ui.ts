/** A call as the phone's own call screen shows it. */
export interface SystemCallEntry {
  /**
   * The key under which the app reported the call to the system, or the reference in the push that
   * made the phone ring.
   */
  ref: string;
  /** The id of the meeting that belongs to the call. */
  linked?: string;
  dir: 'in' | 'out';
  /** False only for an incoming call that hasn't been answered. */
  answered: boolean;
}

/**
 * What the user does on the phone's call screen. "gone" means that the system dropped the call by
 * itself.
 */
export interface SystemCallAction {
  action: 'accept' | 'end' | 'gone' | 'mute';
  /** The call's id on the phone's call screen, called `ref` in `SystemCallEntry`. */
  id: string;
  /** Present if the system waits until the app has carried out the action. */
  requestId?: string;
  /** Only with the action "end": whether the call had been answered on the phone's call screen. */
  answered?: boolean;
  /** For "mute": whether the microphone is to be muted. */
  muted?: boolean;
}

export type SystemCallEndReason = 'remote' | 'unanswered' | 'elsewhere' | 'declined' | 'failed';

export interface SystemCallUi {
  calls(): readonly SystemCallEntry[];
  setCallWaitingEnabled(isEnabled: boolean): void;
  setMergeIntoRinging(merges: boolean): void;
  /** Returns the function that unsubscribes. */
  onAction(handler: (action: SystemCallAction) => void): () => void;

  /** `reportIncoming` and `startOutgoing` resolve to whether the system accepted the call. */
  reportIncoming(key: string, isVideo: boolean, name: string): Promise<boolean>;
  startOutgoing(key: string, name: string, isVideo: boolean): Promise<boolean>;
  link(ref: string, meetingId: string): void;
  /** An empty name keeps the one that is shown. */
  update(ref: string, name: string, isVideo: boolean): void;
  /** Tells the system that the answered call is being connected. */
  confirm(ref: string): void;
  reportOutgoingConnected(ref: string): void;
  end(ref: string, reason: SystemCallEndReason, onlyIfRinging: boolean): void;

  /** Tells the system that the answered call is connected. */
  answerReady?(ref: string): void;
  /**
   * Tells the system whether its own call screen should show this incoming call. Returns the
   * system's decision if it differs.
   */
  setIncomingOwner?(key: string, owns: boolean): boolean | undefined;
  retireIncomingOwner?(key: string): void;
  muteResult(ref: string, ok: boolean, requestId?: string): void;
  finishAction?(requestId: string): void;
}

/**
 * `null`: no platform uses the phone's call screen yet. Calls ring, connect and end on the app's
 * own screens.
 */
export const resolveSystemCallUi = (): SystemCallUi | null => null;
