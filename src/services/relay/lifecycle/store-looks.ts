import { logFailure } from '@/lib/errors';
import { wait } from '@/lib/wait';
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
    for (let ms = FIRST_MS; ; ) {
      await wait(ms, signal);
      if (signal.aborted) return;
      const found = await syncOffline().catch(
        logFailure('[relay-service] stores not looked into:'),
      );
      ms = found && found > 0 ? FIRST_MS : Math.min(2 * ms, LONGEST_MS);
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
