import { hangupTrace } from '@/services/call/call-timing';
import type { CallPhase } from '@/services/call/manager/call-manager-types';
import { createCallActions } from './call-actions';
import { createCallAnswering } from './call-answering';
import { createCallCamera } from './call-camera';
import { createCallDevices } from './call-devices';
import { createCallRinger } from './call-ringer';
import { createCallRuntimeBinding } from './call-runtime-binding';
import { createCallStateEffects } from './call-state-effects';
import { createCallStoreState } from './call-store-state';
import type { CallStorePorts } from './call-store-types';

/**
 * The 1:1 call, as the rest of the app sees it:
 *
 *   sign-in ──> call manager and devices, which are microphone, camera and loudspeaker
 *   screens, banners ─ actions ─> manager ─ its state ─> effects ─> sound, devices, notification
 *                                              └────────> state for the screens
 *
 * The manager and the modules that it needs are loaded when somebody signs in.
 */
export function createCallStore(ports: CallStorePorts) {
  const { foreground, permissions, door, nameOf } = ports;
  const state = createCallStoreState();
  const devices = createCallDevices(state);
  const ringer = createCallRinger({
    state,
    foreground,
    hints: ports.hints,
    ringPrefs: ports.ringPrefs,
  });
  const camera = createCallCamera({ state, foreground, permissions, door, nameOf });
  const effects = createCallStateEffects({
    state,
    ringer,
    devices,
    camera,
    foreground,
    door,
    nameOf,
  });
  const { bindCallAccount, whenBound } = createCallRuntimeBinding({
    state,
    devices,
    camera,
    effects,
    foreground,
    loadMachinery: ports.loadMachinery,
    isBlocked: ports.isBlocked,
    subscribeContacts: ports.subscribeContacts,
  });

  return {
    bindCallAccount,
    subscribe: state.subscribe,
    view: state.get,

    callActions: createCallActions({
      state,
      whenBound,
      devices,
      camera,
      answering: createCallAnswering({ state, ringer, camera, permissions, door }),
      foreground,
      permissions,
      door,
      redialThrottle: ports.redialThrottle,
      isBlocked: ports.isBlocked,
      readViewSources: ports.readViewSources,
    }),

    /**
     * Rings for a push whose invite hasn't arrived yet, for a group meeting, or for a call that the
     * system's call screen has stopped showing. Other calls ring by themselves.
     */
    ringForIncomingPush: ringer.ringFor,

    /** Logs when the call screen closes, to measure how long hanging up takes. */
    noteCallScreenExit: (meetingId: string, phase: CallPhase): void =>
      hangupTrace(meetingId, 'navigation')('back_requested', { phase }),

    /** Puts a made-up call into the store, for work on the call screens. */
    show: state.patch,
  };
}
