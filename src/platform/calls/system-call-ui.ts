/** A call as the phone's own call screen has it. */
export interface SystemCallEntry {
  /** The key under which the app reported it, or the reference of the push that did. */
  ref: string;
  /** The meeting that it was linked to. */
  linked?: string;
  dir: 'in' | 'out';
  /** Also true for every call that this device placed. */
  answered: boolean;
}

/** What the user does on that screen. "gone": the system dropped the call by itself. */
export interface SystemCallAction {
  action: 'accept' | 'end' | 'gone' | 'mute';
  /** The `ref` of the call. */
  id: string;
  /** When the system waits for an answer. */
  requestId?: string;
  /** With "end": whether the call had been answered there. */
  answered?: boolean;
  /** With "mute": the state that is asked for. */
  muted?: boolean;
}

export type SystemCallEndReason = 'remote' | 'unanswered' | 'elsewhere' | 'declined' | 'failed';

export interface SystemCallUi {
  calls(): readonly SystemCallEntry[];
  setCallWaitingEnabled(isEnabled: boolean): void;
  setMergeIntoRinging(merges: boolean): void;
  /** Gives the function that ends it. */
  onAction(handler: (action: SystemCallAction) => void): () => void;

  /** These two answer whether the system took the call. */
  reportIncoming(key: string, isVideo: boolean, name: string): Promise<boolean>;
  startOutgoing(key: string, name: string, isVideo: boolean): Promise<boolean>;
  link(ref: string, meetingId: string): void;
  /** An empty name leaves the one that is shown. */
  update(ref: string, name: string, isVideo: boolean): void;
  /** The answered call is being connected. */
  confirm(ref: string): void;
  reportOutgoingConnected(ref: string): void;
  end(ref: string, reason: SystemCallEndReason, onlyIfRinging: boolean): void;

  /** People talk in the answered call. */
  answerReady?(ref: string): void;
  /** Tells whether the system is to show this incoming call. May know better, and then says so. */
  setIncomingOwner?(key: string, owns: boolean): boolean | undefined;
  retireIncomingOwner?(key: string): void;
  muteResult(ref: string, ok: boolean, requestId?: string): void;
  finishAction?(requestId: string): void;
}

/** None: all calls ring, connect and end on the app's own screens. */
export const resolveSystemCallUi = (): SystemCallUi | null => null;
