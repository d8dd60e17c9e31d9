import { timed } from '@/diagnostics/sync-timing';
import { isCallMessageType } from '@/services/relay/call-signal';
import {
  type BatchDecryptor,
  type DecryptorDeps,
  prepareDecryptor,
} from '@/services/relay/decryptor';
import type { receiptTrace } from '@/services/relay/receipt-trace';
import { isOwnEcho } from '@/services/relay/wire-bundle';
import { type GatedBatch, type GateOptions, gatedProcess, heldMessages } from './gate/inbound-gate';
import { commitReceived } from './receive-commit';
import type { RelayEnvelope } from './relay-envelope';

/**
 * Writes messages into the journal, and why some couldn't be decrypted. Fails if the journal can't
 * be written.
 */
export type JournalMessages = (
  messages: readonly RelayEnvelope[],
  decryptor: Pick<BatchDecryptor, 'failReason'>,
) => Promise<void>;

export interface ReceiveOptions extends GateOptions {
  deps: DecryptorDeps;
  ownDid: Uint8Array;
  ownDeviceId: Uint8Array;
  journal?: JournalMessages | undefined;
  mark: ReturnType<typeof receiptTrace>;
}

interface ReceivedBatch extends Omit<GatedBatch, 'commit' | 'abort'> {
  /**
   * Whether the batch was saved. If not, its messages come again later, and `messages` only
   * contains the call signals, which can't wait.
   */
  outcome: 'committed' | 'aborted';
}

/**
 * Decrypts a batch of messages in order, writes them into the journal and saves how far their
 * chains have come. The caller must hold the session lock. Returns undefined after messaging has
 * stopped.
 */
export const receiveBatch = (
  envelopes: readonly RelayEnvelope[],
  options: ReceiveOptions,
): Promise<ReceivedBatch | undefined> =>
  options.deps.receiveBatches.run(async () => {
    const { deps, ownDid, ownDeviceId, page, journal, mark } = options;
    const toOpen = envelopes.filter((envelope) => !isOwnEcho(envelope, ownDid, ownDeviceId));
    const held = page?.reachedEnd ? heldMessages(page.peer) : [];
    const decryptor = await timed('prepare', () => prepareDecryptor(deps, [...toOpen, ...held]));
    mark('prepared');

    const gated = await timed('gate', () =>
      gatedProcess(envelopes, ownDid, decryptor.decrypt, ownDeviceId, options),
    );
    const messages = annotateFailures(gated.messages, decryptor);
    const outcome = await commitReceived(gated, {
      journal: async () => journal?.(messages, decryptor),
      flush: () => timed('flush', decryptor.flush),
    });
    const { gapPending, pendingOnPage, isCutShort } = gated;
    mark('processed', { outcome, count: messages.length, gapPending });
    return {
      outcome,
      messages: outcome === 'aborted' ? callSignalsOf(messages) : messages,
      gapPending,
      isCutShort,
      ...(pendingOnPage && { pendingOnPage }),
    };
  });

/**
 * Notes why messages couldn't be decrypted. Forged messages are dropped: they must neither get a
 * receipt nor a line in the conversation of the person whose name they use. Repeats are dropped
 * too, because they had both before.
 */
export const annotateFailures = (
  envelopes: readonly RelayEnvelope[],
  { failReason }: Pick<BatchDecryptor, 'failReason'>,
): RelayEnvelope[] =>
  envelopes
    .map((envelope) =>
      envelope.plaintext ? envelope : { ...envelope, failReason: failReason(envelope) },
    )
    .filter(({ failReason }) => failReason !== 'forged' && failReason !== 'repeat');

export const callSignalsOf = (envelopes: readonly RelayEnvelope[]): RelayEnvelope[] =>
  envelopes.filter(({ plaintext, messageType }) => plaintext && isCallMessageType(messageType));
