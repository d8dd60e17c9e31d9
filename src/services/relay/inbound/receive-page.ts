import { lockTimer, noteTimeline, timed } from '@/diagnostics/sync-timing';
import { isUrgentWaiting, withSessionLock } from '@/services/relay/session-lock';
import { sortByOrder } from './gate/envelope-order';
import { type ReceiveOptions, receiveBatch } from './receive-batch';
import type { RelayEnvelope } from './relay-envelope';

/**
 * How many batches a page of pulled messages may be split into, if urgent tasks interrupt it. Each
 * is saved separately. The last one can't be interrupted, so that every page is finished.
 */
const MAX_BATCHES = 4;

/**
 * Takes in a pulled page within the session lock. Unless the pull is urgent itself, something
 * urgent can interrupt it: the page saves how far it has come, releases the lock, and then goes on
 * with the rest.
 */
export async function receivePage(
  envelopes: readonly RelayEnvelope[],
  priority: 'high' | undefined,
  options: ReceiveOptions,
) {
  const messages: RelayEnvelope[] = [];
  for (let batch = 1; ; batch += 1) {
    const mustGiveWay = () => !priority && batch < MAX_BATCHES && isUrgentWaiting();
    // From the second batch on, this is the rest of an interrupted page. It comes before other
    // pages, because newer messages from the same peer can only be added to the chat after it.
    const lane = batch > 1 ? 'high' : priority;
    const received = await receiveInLock(envelopes, lane, { ...options, mustGiveWay });
    messages.push(...(received?.messages ?? []));
    const isAborted = received?.outcome !== 'committed';
    if (isAborted || !received.isCutShort) {
      return { messages: sortByOrder(messages), pendingOnPage: received?.pendingOnPage, isAborted };
    }
  }
}

function receiveInLock(
  envelopes: readonly RelayEnvelope[],
  priority: 'high' | undefined,
  options: ReceiveOptions,
) {
  const { mark, deps } = options;
  const lock = lockTimer();
  mark('lock_wait');
  return withSessionLock(
    () => {
      mark('lock_acquired');
      lock.entered();
      noteTimeline('lockIn');
      const received = timed('lockHeld', () => receiveBatch(envelopes, options));
      return received.finally(() => noteTimeline('lockOut'));
    },
    { priority, ikPub: deps.ikPub },
  );
}
