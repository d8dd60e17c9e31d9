import type { Did } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import type { MeetingEnvelopeCodec } from '@/services/call/meeting-envelope-codec';
import type { Signal, SignalEvent, SignalType } from '@/services/wire/gen/signal-v1-meeting';
import type { MeetingChannel } from './meeting-channel';

type Sealing = Parameters<MeetingEnvelopeCodec['seal']>;

/**
 * After this many false signals, a meeting's further ones are ignored. Its server can invent any
 * number, and each costs a question to a store.
 */
const MAX_FALSE = 16;

interface SignalDraft {
  channel: Pick<MeetingChannel, 'operation'>;
  codec: Pick<MeetingEnvelopeCodec, 'seal'>;
  recipients: readonly Did[];
  type: SignalType;
  content: Sealing[3];
  inviteId?: Uint8Array;
  /** When this device's user answered the call, by the media server's clock. */
  clickedAtMs?: bigint;
  /** The only device that can read the signal. Requires a single recipient. */
  toDevice?: Uint8Array;
}

/** Encrypts a signal in one envelope per recipient. The server can pass it on but not read it. */
export async function prepareMeetingSignal(draft: SignalDraft): Promise<Signal> {
  const { channel, codec, recipients, type, content, toDevice } = draft;
  if (recipients.length === 0 || new Set(recipients).size < recipients.length) {
    throw new Error('meeting signal needs distinct recipients');
  }
  if (toDevice && recipients.length > 1) {
    throw new Error('meeting signal: toDevice needs exactly one recipient');
  }
  const operation = channel.operation();
  const envelopes = await Promise.all(
    recipients.map(async (did) => ({
      to: { did, deviceId: new Uint8Array() },
      payload: await codec.seal(did, operation, type, content, toDevice),
    })),
  );
  const { inviteId = new Uint8Array(), clickedAtMs = 0n } = draft;
  return { operation, type, envelopes, inviteId, clickedAtMs };
}

/**
 * Decrypts signals whose content isn't needed, so that the encrypted sessions with their senders stay
 * in step. Others than those who take part are ignored. What can't be decrypted is logged with
 * `text`, unless the meeting is already over for this device.
 */
export function createSignalOpener(
  codec: Pick<MeetingEnvelopeCodec, 'open'>,
  takesPart: (did: string) => boolean,
  text: string,
) {
  const inTurn = createQueue();
  let falseOnes = 0;

  async function open(event: SignalEvent): Promise<void> {
    if (falseOnes >= MAX_FALSE) return;
    try {
      for (const { payload } of event.signal?.envelopes ?? []) await codec.open(event, payload);
    } catch (error) {
      falseOnes += 1;
      if (!hasCode(error, 'ERR_MEETING_OVER')) logFailure(text)(error);
    }
  }

  return (event: SignalEvent): void => {
    if (event.from && takesPart(event.from.did)) void inTurn(() => open(event));
  };
}
