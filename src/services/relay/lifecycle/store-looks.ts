import { logFailure } from '@/lib/errors';
import { growingPause, wait } from '@/lib/wait';
import type { appState } from '@/platform/app-state';

/** The first pause between two looks. It doubles whenever nothing was missing. */
const FIRST_MS = 60_000;
const LONGEST_MS = 5 * 60_000;
/**
 * How often a look goes to the stores although the relay delivers, which is about once an hour: it
 * may have lost a message before. A look asks the stores for every chat.
 */
const FULL_LOOK = 12;

interface StoreLookPorts {
  appState: typeof appState;
  /** Whether a message that this device sends to itself over the relays arrives. */
  hearsItself(): Promise<boolean>;
  /** Fetches what the relay hasn't delivered. Returns the number of new messages. */
  syncOffline(): Promise<number>;
  /** Does the same for the few chats that were used last. */
  syncNewest(): Promise<number>;
}

/**
 * Checks now and then whether the relay still delivers, while the page is in front. If not, fetches
 * the messages from the stores. A relay that has lost its neighbours confirms everything, but
 * delivers only what it is given itself. So the newest chats are fetched each time. Phones needn't
 * look, because pushes tell them of new messages.
 */
export function lookIntoStores(ports: StoreLookPorts): () => void {
  const { appState, hearsItself, syncNewest, syncOffline } = ports;
  let inFront = new AbortController();

  async function lookRepeatedly(signal: AbortSignal): Promise<void> {
    for (let [looks, vainLooks] = [1, 0]; ; looks += 1) {
      await wait(growingPause(vainLooks, FIRST_MS, LONGEST_MS), signal);
      if (signal.aborted) return;
      const found = await look(looks % FULL_LOOK === 0).catch(
        logFailure('[relay-service] stores not looked into:'),
      );
      vainLooks = found && found > 0 ? 0 : vainLooks + 1;
    }
  }

  async function look(isFull: boolean): Promise<number> {
    if (isFull || !(await hearsItself())) return syncOffline();
    const missed = await syncNewest();
    if (missed > 0) await syncOffline();
    return missed;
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
