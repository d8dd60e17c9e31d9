import { createListeners } from '@/lib/listeners';
import { resolveSystemCallUi, type SystemCallUi } from '@/platform/calls/system-call-ui';
import type { SystemCallOptions } from './system-call-options';
import { createSystemCallRunner, type SystemCallRunner } from './system-call-runner';
import { createSystemCallStatus } from './system-call-status';

interface SystemCallReconcilerPorts {
  resolveSystemCallUi(): SystemCallUi | null;
}

/** Holds the one runner, and what it publishes. Without a system screen there is never one. */
export function createSystemCallReconciler({ resolveSystemCallUi }: SystemCallReconcilerPorts) {
  const status = createSystemCallStatus(resolveSystemCallUi() !== null);
  const hostDeclines = createListeners('[callkit] host decline listener failed:');
  let bound: SystemCallRunner | null = null;

  return {
    systemCallUiState: status.get,
    subscribeSystemCallUiState: status.subscribe,

    /** Tells when a host's answer to a second call was turned into a decline. */
    subscribeHostDeclineOnlyNotice: hostDeclines.add,

    /** Takes the place of the runner before. Null without a system screen. */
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
