import { createListeners } from '@/lib/listeners';
import { resolveSystemCallUi, type SystemCallUi } from '@/platform/calls/system-call-ui';
import type { SystemCallOptions } from './system-call-options';
import { createSystemCallRunner, type SystemCallRunner } from './system-call-runner';
import { createSystemCallStatus } from './system-call-status';

interface SystemCallReconcilerPorts {
  resolveSystemCallUi(): SystemCallUi | null;
}

/** Keeps the system's call screen, if there is one, in step with the app's calls. */
export function createSystemCallReconciler({ resolveSystemCallUi }: SystemCallReconcilerPorts) {
  const status = createSystemCallStatus(resolveSystemCallUi() !== null);
  const hostDeclines = createListeners('[callkit] host decline listener failed:');
  let bound: SystemCallRunner | null = null;

  return {
    systemCallUiState: status.get,
    subscribeSystemCallUiState: status.subscribe,

    /**
     * Not used yet. Calls the listener when the user has answered a second call while hosting a
     * meeting. Hosts can't leave for a call, so it was declined.
     */
    subscribeHostDeclineOnlyNotice: hostDeclines.add,

    /**
     * Stops the earlier runner and returns a new one, which shows the app's calls on the system's
     * call screen. Returns null if the system has no call screen.
     */
    bindSystemCallReconciler(
      options: Omit<SystemCallOptions, 'native'> & { native: SystemCallUi | null },
    ): SystemCallRunner | null {
      bound?.unbind();
      const { native } = options;
      if (!native) {
        status.clear();
        return null;
      }
      const runner: SystemCallRunner = createSystemCallRunner(
        { ...options, native },
        {
          status,
          noticeHostDecline: () => hostDeclines.tell(),
          onUnbound() {
            if (bound === runner) bound = null;
          },
        },
      );
      bound = runner;
      runner.sync();
      return runner;
    },

    currentSystemCallReconciler: (): SystemCallRunner | null => bound,
  };
}

export const {
  systemCallUiState,
  subscribeSystemCallUiState,
  subscribeHostDeclineOnlyNotice,
  bindSystemCallReconciler,
  currentSystemCallReconciler,
} = createSystemCallReconciler({ resolveSystemCallUi });
