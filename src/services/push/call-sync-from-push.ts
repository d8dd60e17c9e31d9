import { logFailure } from '@/lib/errors';
import { b64ToBytes } from '@/services/store/bytes';

interface CallSync {
  ref: string;
  /** The call's encrypted invite in base64. Empty if the push didn't contain it. */
  payload: string;
  /**
   * Processes the call signal that the push contained. Returns whether the app knows the call
   * afterwards.
   */
  ingest(payload: Uint8Array, ref: string): Promise<boolean>;
  /**
   * Fetches the call's invite from the store. Called if the push had none, or one that can't be
   * used.
   */
  fallback(ref: string): Promise<unknown>;
  /** Fetches the other new messages from the store, after the push itself has brought the call. */
  refresh(): Promise<unknown>;
}

/**
 * Gets the call that a push has announced, from the push itself ("direct") or else from the store
 * ("fallback"). If the store can't be reached, the call may still be missing afterwards.
 */
export async function syncCallFromPush(sync: CallSync): Promise<'direct' | 'fallback'> {
  const { ref, refresh } = sync;
  const payload = payloadOf(sync.payload);
  const isKnown =
    payload.length > 0 &&
    (await sync
      .ingest(payload, ref)
      .catch(
        logFailure('[push/voip] direct invite ingestion failed, falling back to store pull:'),
      ));
  if (!isKnown) {
    await sync.fallback(ref);
    return 'fallback';
  }
  const text = '[push/voip] background catch-up after direct invite failed:';
  refresh().catch(logFailure(text));
  return 'direct';
}

/** Returns no bytes if the text is no valid base64. */
function payloadOf(text: string): Uint8Array {
  try {
    return b64ToBytes(text.trim());
  } catch {
    return new Uint8Array();
  }
}
