import type { Stream } from '@libp2p/interface';

interface Prepared {
  opening: Promise<Stream>;
  giveUp(): void;
  expiry: ReturnType<typeof setTimeout>;
}

/**
 * Streams that are opened before their request is ready. Each relay has at most one, and it serves
 * one request.
 */
export function createPreparedStreams() {
  const waiting = new Map<string, Prepared>();

  return {
    /**
     * Opens a stream for a later request. If no request takes it in time, it is closed, because
     * relays don't wait for ever.
     */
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
        // If the stream couldn't be opened, `await opening` below reports it.
        opening.then((stream) => stream.abort(new Error('not needed'))).catch(() => {});
      }, ms);
      waiting.set(relay, { opening, giveUp: () => end.abort(), expiry });
      await opening;
    },

    /**
     * Returns the prepared stream, or `undefined` if there is no usable one. The signal ends the
     * wait for one that is being opened.
     */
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
