import type { Did } from '@/lib/did';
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
import type { DeviceDoor } from '@/services/call-media/device-door';
import type { CallNetworkHealth } from '@/services/call-media/network-health';

/** Why a call failed. Also shown to the callee if the two sides couldn't be connected. */
export interface CallOutcome {
  result: 'busy' | 'missed' | 'failed' | 'rejected';
  peerDid: Did;
  mediaType: CallMediaType;
  connectionFailed?: true;
  /** Whether the person who was called has deactivated their identity. */
  deactivated?: true;
}

/** How the code that runs the calls reads the call store and reports to it. */
export interface CallRuntimeHost {
  getState(): CallState;
  /** Passes a signal to the call manager. */
  onSignal(signal: InboundCallSignal & { notificationRef?: string }): Promise<void>;
  /** Shows a short notice. The text is Chinese, and translated where it is shown. */
  notify(text: string): void;
  /** Notes how the call has ended. Called before the call changes to the phase "ended". */
  noteCallResult(result: CallEndResult): void;
  noteReconnecting(isReconnecting: boolean): void;
  notePeerWeak(isWeak: boolean): void;
  noteNetworkHealth(health: CallNetworkHealth): void;
  /** The quality of the user's own connection. Called repeatedly during a call. */
  noteOwnQuality(quality: string): void;
  noteOtherDeviceBusy(isBusy: boolean): void;
  noteRemoteVideo(isOn: boolean): void;
}

/** How the signed-in user wants to be told about calls. */
export interface RingPrefs {
  rings: boolean;
  sound: boolean;
  vibrate: boolean;
}

export interface CallStorePorts {
  foreground: CallForeground;
  hints: Pick<IncomingCallHints, 'peekMatchingAction'>;
  permissions: Pick<
    typeof CallPermissions,
    'ensureCallPermissions' | 'cameraPermissionGranted' | 'openAppSettings'
  >;
  door: Pick<DeviceDoor, 'userJoins' | 'userTurnsOn' | 'turnOff' | 'leave'>;
  redialThrottle: Pick<RedialThrottle, 'check' | 'note'>;
  isBlocked(did: Did): boolean;
  subscribeContacts(listener: () => void): () => void;
  /** The name for notifications. Empty if the user doesn't want names in them. */
  nameOf(did: Did): Promise<string>;
  ringPrefs(): Promise<RingPrefs>;
  readViewSources(): Promise<CallViewSources>;
  /** Loads the code that calls need, after somebody has signed in. */
  loadMachinery(): Promise<CallMachinery>;
}

export interface CallMachinery
  extends Pick<
    typeof import('@/services/call/runtime/call-runtime'),
    'buildCallRuntime' | 'isCurrentDevice' | 'teardownCallRuntime'
  > {
  createCallManager: typeof import('@/services/call/call-manager').createCallManager;
}
