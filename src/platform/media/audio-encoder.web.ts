import { logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { createSharedRuns } from '@/lib/shared-runs';
import { pause } from '@/lib/wait';
import { firstPageShown } from '@/platform/first-page';

/** Enough for speech. */
export const BITS_PER_SECOND = 64_000;
/**
 * The encoder is fetched this long after a chat was opened, because by then the chat has finished
 * loading.
 */
const PREFETCH_AFTER_MS = 3000;
/**
 * How long a user who wants to record waits for the encoder. After a longer wait, nobody expects
 * the recording to begin any more.
 */
const MOST_MS = 15_000;

type Encoder = typeof import('mediabunny');

/**
 * The `mediabunny` package, once it is loaded. The AAC encoder gets it through `aac-encoder-base`.
 */
export const loaded: { mediabunny?: Encoder } = {};

let encoder: Encoder | undefined;
const loads = createSharedRuns<Encoder>();

const load = (): Promise<Encoder> =>
  loads.run('', async () => {
    const mediabunny = await import('mediabunny');
    loaded.mediabunny = mediabunny;
    if (!(await mediabunny.canEncodeAudio('aac', { bitrate: BITS_PER_SECOND }))) {
      (await import('@mediabunny/aac-encoder')).registerAacEncoder();
    }
    encoder = mediabunny;
    return mediabunny;
  });

/** Loads the encoder in advance. It is large, so this waits until the page has finished loading. */
export async function prefetchEncoder(): Promise<void> {
  if (encoder) return;
  await firstPageShown();
  await pause(PREFETCH_AFTER_MS);
  await load().catch(logFailure('[voice] encoder not fetched early:'));
}

/**
 * Returns the encoder, and loads it first if necessary. Without a connection, loading fails at
 * once. A plain `import()` would wait for one.
 */
export async function getEncoder(): Promise<Encoder> {
  if (encoder) return encoder;
  if (!navigator.onLine) throw noConnection();
  const watch = new AbortController();
  const lost = new Promise<never>((_, reject) => {
    addEventListener('offline', () => reject(noConnection()), { signal: watch.signal });
  });
  const inTime = limitTime(load(), MOST_MS, () => new Error('the encoder did not come in time'));
  return Promise.race([inTime, lost]).finally(() => watch.abort());
}

const noConnection = () => new Error('no connection to fetch the encoder');
