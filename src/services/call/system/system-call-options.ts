import type { SystemCallUi } from '@/platform/calls/system-call-ui';
import type { CallEndResult } from '@/services/call/manager/call-manager-types';
import type { IncomingCallHint } from '@/services/call/signals/incoming-call-hints';
import type { CallViewSources } from '@/services/call/view/local-call-view';
import type { PresentedCall } from './system-call-types';

/** What `system-call-runner` reads and calls. `system-call-wiring` provides the real functions. */
export interface SystemCallOptions {
  native: SystemCallUi;
  /** If true, the system's screen shows only one call, even if another one rings during it. */
  centralized: boolean;

  sources(): CallViewSources;
  hints(): readonly IncomingCallHint[];
  callRefLinks(): ReadonlyMap<string, string>;
  /**
   * Calls the listener when the result of a function here may have changed. The returned function
   * ends that.
   */
  subscribe(listener: () => void): () => void;
  /** Whether the system should show incoming calls now. */
  owns(): boolean;
  /** Whether a call signal still waits to be handled. `ref` names the message that contained it. */
  held(ref: string): boolean;
  /** Whether the app knows that this call has ended. */
  terminated(key: string): boolean;
  conferenceAnsweredElsewhere(key: string): boolean;
  rejectedByUser(key: string): boolean;
  lastResult(): CallEndResult | null;
  nameFor(call: PresentedCall): string;
  appActive(): boolean;
  readyForCall(): Promise<unknown>;

  /**
   * Called when the system refuses or stops showing a call that still rings. The app has to ring
   * instead.
   */
  onAppRinging(key: string): void;
  /**
   * Accepts or rejects a call whose invite hasn't arrived yet, as the buttons on the call's
   * notification do.
   */
  bannerAction(action: 'accept' | 'reject', id: string): Promise<unknown>;
  accept(key: string): unknown;
  acceptSecond(): unknown;
  reject(key: string): unknown;
  rejectSecond(): unknown;
  hangup(key: string): unknown;
  markAutoJoin(): void;
  clearInvite(): void;
  leaveConference(): unknown;

  /**
   * Whether the 1:1 call's microphone is on. Null unless such a call is connecting or connected.
   */
  micOn(): boolean | null;
  /**
   * Mutes or unmutes the 1:1 call. Like `setConferenceMic`, resolves to whether the microphone is
   * now in the wanted state.
   */
  setMic(on: boolean): Promise<boolean>;
  setConferenceMic(on: boolean): Promise<boolean>;
  /** The state of the microphone in the group meeting. Null if this device isn't in one. */
  conferenceMic(): { on: boolean; mutedByHost: boolean } | null;
}
