import { serverTimeNow } from '@/core/server-clock';
import type { SystemCallEntry } from '@/platform/calls/system-call-ui';
import { deriveLocalCallView } from '@/services/call/view/local-call-view';
import { deriveCallPresentationView } from './call-presentation';
import type { SystemCallMemory } from './system-call-memory';
import type { SystemCallOptions } from './system-call-options';
import { standsFor } from './system-call-types';

interface SystemCallLookPorts {
  options: SystemCallOptions;
  memory: SystemCallMemory;
}

export type SystemCallLook = ReturnType<ReturnType<typeof createSystemCallLook>>;

/** Reads the current calls of the app and of the system's call screen. */
export function createSystemCallLook({ options, memory }: SystemCallLookPorts) {
  const { native } = options;

  return function look() {
    const sources = options.sources();
    const { links } = sources;
    const domain = deriveLocalCallView(sources, serverTimeNow());
    const hints = options.hints();
    const entries: readonly SystemCallEntry[] = native.calls();

    /**
     * Returns whether the system's call screen, rather than the app, shows this incoming call. The
     * app decides first, but the system may return another decision, which then counts.
     */
    function isOwned(key: string): boolean {
      if (memory.refused.has(key)) return false;
      const judged = memory.owns || entries.some((entry) => standsFor(entry, key, links));
      return native.setIncomingOwner?.(key, judged) ?? judged;
    }

    const { calls: view, systemCalls } = deriveCallPresentationView({
      ...{ domain, hints, links, native: entries, platform: 'ios' },
      ownsIncoming: memory.owns,
      ownsCall: isOwned,
      held: options.held,
    });
    return {
      ...{ sources, domain, hints, entries, view, systemCalls, isOwned },

      /**
       * Whether the call has ended on the system's call screen or was rejected by the user, even if
       * the app still shows it.
       */
      isSuppressed: (key: string): boolean =>
        memory.suppressed.has(key) ||
        Array.from(memory.suppressed.keys(), links).includes(key) ||
        options.rejectedByUser(key),
    };
  };
}
