import type { Did } from '@/lib/did';
import type * as CallPermissionPrompt from '@/services/call/call-permission-prompt';
import type {
  CallEndResult,
  CallMediaType,
  CallState,
} from '@/services/call/manager/call-manager-types';
import type { CallForeground } from '@/services/call/ringing/call-foreground';
import type { IncomingCallHints } from '@/services/call/signals/incoming-call-hints';
import type { InboundCallSignal } from '@/services/call/signals/signaling-client';
import type { CallViewSources } from '@/services/call/view/local-call-view';
import type { RedialThrottle } from '@/services/call/view/redial-throttle';
import type * as CallPermissions from '@/services/call-media/call-permissions';
import type { CallNetworkHealth } from '@/services/call-media/network-health';

/** Shown to whoever called in vain, and to both when they couldn't be connected. */
export interface CallOutcome {
  result: 'busy' | 'missed' | 'failed' | 'rejected';
  peerDid: Did;
  mediaType: CallMediaType;
  connectionFailed?: true;
}

/** What the call runtime asks of the store, and tells it. */
export interface CallRuntimeHost {
  getState(): CallState;
  /** Hands a signal to the call manager. */
  onSignal(signal: InboundCallSignal & { notificationRef?: string }): Promise<void>;
  /** Shows a notice for a moment. The text is Chinese, and translated where it is shown. */
  notify(text: string): void;
  /** Comes before the call is "ended". */
  noteCallResult(result: CallEndResult): void;
  noteReconnecting(isReconnecting: boolean): void;
  notePeerWeak(isWeak: boolean): void;
  noteNetworkHealth(health: CallNetworkHealth): void;
  /** How good the own connection is. Comes again and again while people talk. */
  noteOwnQuality(quality: string): void;
  noteOtherDeviceBusy(isBusy: boolean): void;
  noteRemoteVideo(isOn: boolean): void;
}

/** How the signed-in identity wants to hear of calls. */
export interface RingPrefs {
  rings: boolean;
  sound: boolean;
  vibrate: boolean;
}

export interface CallStorePorts {
  foreground: CallForeground;
  hints: Pick<IncomingCallHints, 'peekMatchingAction'>;
  prompt: Pick<
    typeof CallPermissionPrompt,
    'askCallPermissionSettings' | 'cancelCallPermissionSettings'
  >;
  permissions: Pick<
    typeof CallPermissions,
    'ensureCallPermissions' | 'cameraPermissionGranted' | 'openAppSettings'
  >;
  redialThrottle: Pick<RedialThrottle, 'check' | 'note'>;
  isBlocked(did: Did): boolean;
  /** For notifications: as the user knows that person, or empty where these are to name nobody. */
  nameOf(did: Did): Promise<string>;
  ringPrefs(): Promise<RingPrefs>;
  readViewSources(): Promise<CallViewSources>;
  /** All that makes a call possible. It is loaded once somebody is signed in. */
  loadMachinery(): Promise<CallMachinery>;
}

export interface CallMachinery
  extends Pick<
    typeof import('@/services/call/runtime/call-runtime'),
    'buildCallRuntime' | 'isCurrentDevice' | 'teardownCallRuntime'
  > {
  createCallManager: typeof import('@/services/call/call-manager').createCallManager;
}
