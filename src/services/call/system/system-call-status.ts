import { createSnapshot } from '@/lib/snapshot';

/** What the app's call screens need to know about the system's call screen. */
export interface SystemCallUiState {
  /** The system shows incoming calls, so the app doesn't ring for them. */
  ownsIncoming: boolean;
  /** The user has answered on the system's screen, but the app isn't connecting the call yet. */
  answeredPending: boolean;
  /** A second call is ringing on the system's screen. */
  waitingOnSystem: boolean;
}

const FIELDS = ['ownsIncoming', 'answeredPending', 'waitingOnSystem'] as const;

export type SystemCallStatus = ReturnType<typeof createSystemCallStatus>;

/**
 * Holds what the system's call screen shows. Before the first `set`, a phone that has such a screen
 * is assumed to show incoming calls there.
 */
export function createSystemCallStatus(hasSystemUi: boolean) {
  const state = createSnapshot<SystemCallUiState>({
    ownsIncoming: hasSystemUi,
    ...{ answeredPending: false, waitingOnSystem: false },
  });
  function set(next: SystemCallUiState): void {
    if (FIELDS.some((field) => next[field] !== state.get()[field])) state.set(next);
  }

  return {
    get: state.get,
    subscribe: state.subscribe,
    set,
    clear: (): void => set({ ownsIncoming: false, answeredPending: false, waitingOnSystem: false }),
  };
}
