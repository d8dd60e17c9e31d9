import { logFailure } from '@/lib/errors';
import { growingPause, wait } from '@/lib/wait';
import type { appState } from '@/platform/app-state';

/**
 * The first pause between two looks. It doubles whenever nothing was missing, because a look asks
 * the stores for every chat, and many people leave a page open all day.
 */
const FIRST_MS = 60_000;
const LONGEST_MS = 5 * 60_000;

interface StoreLookPorts {
  appState: typeof appState;
  /** Fetches what the relay hasn't delivered. Returns the number of new messages. */
  syncOffline(): Promise<number>;
}

/**
 * Looks into the stores now and then while the page is in front. A relay that has lost its
 * neighbours confirms everything, but delivers nothing. Phones needn't look, because pushes tell
 * them of new messages.
 */
export function lookIntoStores({ appState, syncOffline }: StoreLookPorts): () => void {
  let inFront = new AbortController();

  async function lookRepeatedly(signal: AbortSignal): Promise<void> {
    for (let vainLooks = 0; ; ) {
      await wait(growingPause(vainLooks, FIRST_MS, LONGEST_MS), signal);
      if (signal.aborted) return;
      const found = await syncOffline().catch(
        logFailure('[relay-service] stores not looked into:'),
      );
      vainLooks = found && found > 0 ? 0 : vainLooks + 1;
    }
  }

  function follow(): void {
    inFront.abort();
    inFront = new AbortController();
    if (appState.current === 'active') void lookRepeatedly(inFront.signal);
  }

  const end = appState.subscribe(follow);
  follow();
  return () => {
    end();
    inFront.abort();
  };
}
