import type { SystemCallUi } from '@/platform/calls/system-call-ui';
import type { CallEndResult } from '@/services/call/manager/call-manager-types';
import type { IncomingCallHint } from '@/services/call/signals/incoming-call-hints';
import type { CallViewSources } from '@/services/call/view/local-call-view';
import type { PresentedCall } from './system-call-types';

/** Whom the runner hears and tells: `system-call-wiring` names the real ones. */
export interface SystemCallOptions {
  native: SystemCallUi;
  /** Only the primary call ever stands on the system's screen. */
  centralized: boolean;

  sources(): CallViewSources;
  hints(): readonly IncomingCallHint[];
  callRefLinks(): ReadonlyMap<string, string>;
  /** Watches all that the others here read. Gives the function that ends it. */
  subscribe(listener: () => void): () => void;
  /** Whether the system is to show incoming calls now. */
  owns(): boolean;
  /** Whether the event of a push still waits for somebody to take it. */
  held(ref: string): boolean;
  /** Whether a call has ended for good. */
  terminated(key: string): boolean;
  conferenceAnsweredElsewhere(key: string): boolean;
  rejectedByUser(key: string): boolean;
  lastResult(): CallEndResult | null;
  nameFor(call: PresentedCall): string;
  appActive(): boolean;
  /** Resolves when the app can connect a call at once. */
  readyForCall(): Promise<unknown>;

  /** The app has to ring by itself: the system no longer does. */
  onAppRinging(key: string): void;
  /** Hands the answer to a call push on. */
  bannerAction(action: 'accept' | 'reject', id: string): Promise<unknown>;
  accept(key: string): unknown;
  acceptSecond(): unknown;
  reject(key: string): unknown;
  rejectSecond(): unknown;
  hangup(key: string): unknown;
  markAutoJoin(): void;
  clearInvite(): void;
  leaveConference(): unknown;

  /** Null while no 1:1 call has a microphone. */
  micOn(): boolean | null;
  /** These two answer whether the microphone ended in that state. */
  setMic(on: boolean): Promise<boolean>;
  setConferenceMic(on: boolean): Promise<boolean>;
  /** Null unless this device takes part in a meeting. */
  conferenceMic(): { on: boolean; mutedByHost: boolean } | null;
}
