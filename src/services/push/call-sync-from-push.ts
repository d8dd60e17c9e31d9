import { logFailure } from '@/lib/errors';
import { b64ToBytes } from '@/services/store/bytes';

interface CallSync {
  ref: string;
  /** The call's message in base64, or empty. */
  payload: string;
  /** Whether the call is known now. */
  ingest(payload: Uint8Array, ref: string): Promise<boolean>;
  /** Fetches the call from the store. */
  fallback(ref: string): Promise<unknown>;
  /** Fetches what else there is. */
  refresh(): Promise<unknown>;
}

/** Brings in a call for which there was a push. Fails when it couldn't be fetched. */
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

/** Empty for what is no base64. */
function payloadOf(text: string): Uint8Array {
  try {
    return b64ToBytes(text.trim());
  } catch {
    return new Uint8Array();
  }
}
