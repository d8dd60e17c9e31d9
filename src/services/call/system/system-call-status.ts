import { createSnapshot } from '@/lib/snapshot';

/** What call screens and pushes have to know of the system's screen. */
export interface SystemCallUiState {
  /** It shows the incoming call, so the app's own ringing stays back. */
  ownsIncoming: boolean;
  /** The user has answered there, and the app hasn't followed yet. */
  answeredPending: boolean;
  /** A second call rings there. */
  waitingOnSystem: boolean;
}

const FIELDS = ['ownsIncoming', 'answeredPending', 'waitingOnSystem'] as const;

export type SystemCallStatus = ReturnType<typeof createSystemCallStatus>;

/** Until the calls are compared for the first time, a system that could show them counts as doing so. */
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
