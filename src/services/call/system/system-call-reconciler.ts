import { createListeners } from '@/lib/listeners';
import { resolveSystemCallUi, type SystemCallUi } from '@/platform/calls/system-call-ui';
import type { SystemCallOptions } from './system-call-options';
import { createSystemCallRunner, type SystemCallRunner } from './system-call-runner';
import { createSystemCallStatus } from './system-call-status';

interface SystemCallReconcilerPorts {
  resolveSystemCallUi(): SystemCallUi | null;
}

/**
 * Holds the runner that keeps the system's call screen in step with the app's calls. Systems
 * without a call screen never have one.
 */
export function createSystemCallReconciler({ resolveSystemCallUi }: SystemCallReconcilerPorts) {
  const status = createSystemCallStatus(resolveSystemCallUi() !== null);
  const hostDeclines = createListeners('[callkit] host decline listener failed:');
  let bound: SystemCallRunner | null = null;

  return {
    systemCallUiState: status.get,
    subscribeSystemCallUiState: status.subscribe,

    /** The listener is called when a host answered a second call, which was declined instead. */
    subscribeHostDeclineOnlyNotice: hostDeclines.add,

    /**
     * Replaces the runner that keeps the system's call screen in step. Returns null if the system
     * has no call screen.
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
