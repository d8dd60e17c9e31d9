import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { equals } from 'uint8arrays/equals';
import { bodyOf, type Did } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { isRequestId, type MeetingIdentity } from '@/services/meeting/meeting-join';
import {
  type CallSignalBody,
  decodeCallSignal,
  encodeCallSignal,
} from '@/services/relay/call-signal';
import { prepareDecryptor } from '@/services/relay/decryptor';
import { type DecryptorDeps, warmPeerAccountIks } from '@/services/relay/decryptor-deps';
import { passOpened } from '@/services/relay/inbound/gate/inbound-gate';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import type { SideWires } from '@/services/relay/outbound/side-wires';
import { withSessionLock } from '@/services/relay/session-lock';
import { messageNotForDevice } from '@/services/relay/wire-bundle';
import type {
  DeviceIdentity,
  Operation,
  SignalEvent,
  SignalType,
} from '@/services/wire/gen/signal-v1-meeting';
import { CALL_MSG_TYPE, MSG_TYPE } from '@/services/wire/message-types';
import { decodeBundle } from '@/services/wire/relay-codec';

/**
 * How many signals a meeting can have in each direction. All are remembered, to recognise repeats.
 */
const CAPACITY = 2048;

interface MeetingEnvelopeOptions {
  meetingId: string;
  instanceId: Uint8Array;
  self: MeetingIdentity['self'];
  /** Encrypts a signal for all devices of the recipient, or only for the given device. */
  prepare: SideWires['prepareMeetingEnvelope'];
  /** The keys and sessions of this device. */
  decryptor: DecryptorDeps;
}

/** A signal that was received through the media server. */
interface Arrival {
  from: DeviceIdentity;
  operation: Operation;
  type: SignalType;
  payload: Uint8Array;
  envelope: RelayEnvelope;
}

export type MeetingEnvelopeCodec = ReturnType<typeof createMeetingEnvelopeCodec>;

/**
 * Encrypts the signals that people in a meeting send each other through its server, which can't
 * read them. The encrypted text repeats the fields of the frame around it: meeting, instance,
 * request, type and device. So the recipient notices if the server changed the frame, or sent it
 * again with other content.
 */
export function createMeetingEnvelopeCodec(options: MeetingEnvelopeOptions) {
  const { meetingId, instanceId, self, prepare, decryptor } = options;
  const sent = new Map<string, { plaintext: Uint8Array; envelope: Promise<Uint8Array> }>();
  const received = new Map<string, Uint8Array>();
  let isDisposed = false;

  function assertInUse(): void {
    if (isDisposed) throw new CodedError('ERR_MEETING_OVER', 'meeting envelope: disposed');
  }

  const isValid = (operation: Operation): boolean =>
    equals(operation.instanceId, instanceId) && isRequestId(operation.requestId);

  /**
   * Decrypts a signal that hasn't been received before. Returns null for a repeat. Must run within
   * the session lock.
   */
  async function openNew(arrival: Arrival): Promise<CallSignalBody | null> {
    assertInUse();
    const { from, operation, payload, envelope } = arrival;
    const key = `${from.did}:${[from.deviceId, operation.requestId].map(bytesToHex).join(':')}`;
    const before = received.get(key);
    if (before && !equals(before, payload)) throw failure('conflicting replay');
    if (before) return null;
    if (received.size >= CAPACITY) throw failure('receive capacity');

    const batch = await prepareDecryptor(decryptor, [envelope]);
    assertInUse();
    const plaintext = batch.decrypt(envelope);
    if (!plaintext) throw failure(`not opened, ${batch.failReason(envelope)}`);
    const opened = decodeCallSignal(CALL_MSG_TYPE.RINGING, plaintext)?.signal;
    if (!opened || !isBound(opened, arrival)) throw failure('plaintext binding mismatch');
    // The session state is saved only now, because a signal that fails a check must not change it.
    await batch.flush();
    await passOpened(envelope, bytesToHex(self.deviceId));
    assertInUse();
    received.set(key, Uint8Array.from(payload));
    return opened;
  }

  const isBound = (opened: CallSignalBody, { from, operation, type }: Arrival): boolean =>
    opened.meetingId === meetingId &&
    opened.channelType === type &&
    isSame(opened.instanceId, instanceId) &&
    isSame(opened.requestId, operation.requestId) &&
    isSame(opened.deviceId, from.deviceId);

  return {
    /**
     * Encrypts a signal for all devices of the recipient, or only for `device`, an id of 16 bytes.
     * A signal that is sent again, with the same request id, isn't encrypted anew.
     */
    async seal(
      recipient: Did,
      operation: Operation,
      channelType: SignalType,
      content: CallSignalBody,
      device?: Uint8Array,
    ): Promise<Uint8Array> {
      assertInUse();
      if (!isValid(operation) || content.meetingId !== meetingId) throw failure('invalid binding');
      const { deviceId } = self;
      const plaintext = encodeCallSignal({ ...content, ...operation, channelType, deviceId });

      const key = `${recipient}:${bytesToHex(operation.requestId)}`;
      let request = sent.get(key);
      if (request && !equals(request.plaintext, plaintext)) {
        throw failure('request content changed');
      }
      if (!request) {
        if (sent.size >= CAPACITY) throw failure('send capacity');
        const envelope = prepare(recipient, plaintext, device).then((bytes) => {
          assertInUse();
          return bytes;
        });
        request = { plaintext, envelope };
        sent.set(key, request);
      }
      return Uint8Array.from(await request.envelope);
    },

    /** Decrypts a received signal. Returns null if it is for another device, or a repeat. */
    async open(event: SignalEvent, payload: Uint8Array): Promise<CallSignalBody | null> {
      assertInUse();
      const { from, signal } = event;
      const operation = signal?.operation;
      const isInstance = equals(event.instanceId, instanceId);
      if (!isInstance || from?.deviceId.length !== 16 || !operation || !isValid(operation)) {
        throw failure('invalid event');
      }
      const bundle = decodeBundle(payload);
      if (bytesToHex(bundle.senderId) !== bodyOf(from.did)) throw failure('sender mismatch');
      if (messageNotForDevice(bundle, bytesToHex(self.deviceId))) return null;

      const envelope: RelayEnvelope = {
        ...{ sender: bundle.senderId, receiver: hexToBytes(bodyOf(self.did)), bundle },
        ...{ deviceId: from.deviceId, seq: 0, hlc: { l: 0, c: 0 }, timestamp: 0 },
        ...{ serverTimestamp: 0, messageType: MSG_TYPE.UNSPECIFIED },
      };
      await warmPeerAccountIks(decryptor, [envelope]);
      const arrival = { from, operation, type: signal.type, payload, envelope };
      return withSessionLock(() => openNew(arrival), {
        priority: 'high',
        ikPub: decryptor.ikPub,
      });
    },

    /** Stops the codec for good. Operations that are still running fail. */
    dispose(): void {
      isDisposed = true;
      for (const { plaintext } of sent.values()) plaintext.fill(0);
      sent.clear();
      received.clear();
    },
  };
}

const failure = (reason: string): Error => new Error(`meeting envelope: ${reason}`);

const isSame = (a: Uint8Array | undefined, b: Uint8Array | undefined): boolean =>
  a !== undefined && b !== undefined && equals(a, b);
