import type { Stream } from '@libp2p/interface';

interface Prepared {
  opening: Promise<Stream>;
  giveUp(): void;
  expiry: ReturnType<typeof setTimeout>;
}

/** Streams that are opened before their request is ready: one a relay, for one request. */
export function createPreparedStreams() {
  const waiting = new Map<string, Prepared>();

  return {
    /** What nobody takes within the time is given up, since relays don't wait for ever. */
    async prepare(
      relay: string,
      ms: number,
      open: (signal: AbortSignal) => Promise<Stream>,
    ): Promise<void> {
      if (waiting.has(relay)) return;
      const end = new AbortController();
      const opening = open(end.signal);
      const expiry = setTimeout(() => {
        waiting.delete(relay);
        end.abort();
        // That it didn't open is told below.
        opening.then((stream) => stream.abort(new Error('not needed'))).catch(() => {});
      }, ms);
      waiting.set(relay, { opening, giveUp: () => end.abort(), expiry });
      await opening;
    },

    /** Nothing when there is none, or it is of no use any more. The signal ends the wait for it. */
    async take(relay: string, signal: AbortSignal): Promise<Stream | undefined> {
      const prepared = waiting.get(relay);
      if (!prepared) return undefined;
      waiting.delete(relay);
      clearTimeout(prepared.expiry);
      signal.addEventListener('abort', prepared.giveUp);
      const stream = await prepared.opening.catch(() => undefined);
      signal.removeEventListener('abort', prepared.giveUp);
      if (stream?.remoteWriteStatus === 'writable' && stream.status === 'open') return stream;
      stream?.abort(new Error('closed by the relay'));
      return undefined;
    },
  };
}
