import { markColdStart } from '@/diagnostics/cold-start';
import { createSnapshot } from '@/lib/snapshot';

/**
 * The steps of connecting: whether the phone has a network, finding the user's store, connecting to
 * the relay, and fetching the list of blocked people.
 */
export type NetStep = 'phone' | 'store' | 'waku' | 'blocks';
type NetStepState = 'pending' | 'ok' | 'fail';

interface NetPhasePorts {
  markColdStart(milestone: 'netReady' | 'netFailed'): void;
}

const PENDING: Readonly<Record<NetStep, NetStepState>> = {
  phone: 'ok',
  store: 'pending',
  waku: 'pending',
  blocks: 'pending',
};

/** Sums up in one word whether the signed-in identity is connected. */
export function createNetPhase({ markColdStart }: NetPhasePorts) {
  const steps = createSnapshot(PENDING);

  return {
    getNetPhase: () => phaseOf(steps.get()),
    subscribeNetPhase: steps.subscribe,
    isPhoneOffline: () => steps.get().phone === 'fail',

    noteNetStep(step: NetStep, state: NetStepState): void {
      if (steps.get()[step] === state) return;
      const next = { ...steps.get(), [step]: state };
      if (phaseOf(next) === 'connected') markColdStart('netReady');
      if (phaseOf(next) === 'failed') markColdStart('netFailed');
      steps.set(next);
    },

    /**
     * Marks the steps of connecting as pending when the services of an identity are started. Only
     * the state of the phone's network is kept.
     */
    resetNetPhase: (): void => steps.set({ ...PENDING, phone: steps.get().phone }),
  };
}

function phaseOf(steps: typeof PENDING): 'connecting' | 'connected' | 'failed' {
  const states = Object.values(steps);
  if (states.includes('fail')) return 'failed';
  return states.every((state) => state === 'ok') ? 'connected' : 'connecting';
}

export const { getNetPhase, subscribeNetPhase, isPhoneOffline, noteNetStep, resetNetPhase } =
  createNetPhase({ markColdStart });
