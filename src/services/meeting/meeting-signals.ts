import type { Did } from '@/lib/did';
import { hasCode, logFailure } from '@/lib/errors';
import type { MeetingEnvelopeCodec } from '@/services/call/meeting-envelope-codec';
import type { Signal, SignalEvent, SignalType } from '@/services/wire/gen/signal-v1-meeting';
import type { MeetingChannel } from './meeting-channel';

type Sealing = Parameters<MeetingEnvelopeCodec['seal']>;
type Opened = NonNullable<Awaited<ReturnType<MeetingEnvelopeCodec['open']>>>;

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

/** Decrypts those envelopes of a signal that are for this device and weren't decrypted before. */
export async function openMeetingSignal(
  codec: Pick<MeetingEnvelopeCodec, 'open'>,
  event: SignalEvent,
): Promise<Opened[]> {
  const opened: Opened[] = [];
  for (const { payload } of event.signal?.envelopes ?? []) {
    const signal = await codec.open(event, payload);
    if (signal) opened.push(signal);
  }
  return opened;
}

/** Logs why a signal couldn't be decrypted, unless the meeting is already over for this device. */
export const logRejected = (text: string, details?: object) => (error: unknown) =>
  hasCode(error, 'ERR_MEETING_OVER') ? undefined : logFailure(text, details)(error);
