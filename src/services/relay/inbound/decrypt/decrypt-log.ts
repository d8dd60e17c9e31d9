import { bytesToHex } from '@noble/hashes/utils.js';
import { coreLog } from '@/core/runtime';
import { messageOf } from '@/lib/errors';
import type { PendingReason } from '@/services/relay/inbound/protocol-policy';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import { hasWrapForDevice } from '@/services/relay/wire-bundle';
import type { SenderDevice } from './session-choice';

const ERROR_LENGTH = 120;

/** Logs for each message whether it could be decrypted, and how, without its content. */
export function createDecryptLog(ownDeviceHex: string) {
  const trace = (envelope: RelayEnvelope, fields: object) =>
    coreLog().trace('rx.decrypt', {
      id: `${bytesToHex(envelope.deviceId)}:${envelope.seq}`,
      ...fields,
    });

  return {
    passedOver(envelope: RelayEnvelope, why: PendingReason, text: string): void {
      console.log('[decrypt] ✗', ...whence(envelope), '→', text);
      trace(envelope, { ok: false, why });
    },

    opened(envelope: RelayEnvelope, how: string, ms: number): void {
      const mine = hasWrapForDevice(envelope.bundle, ownDeviceHex);
      const type = ['type=', envelope.messageType, `(${how})`];
      console.log('[decrypt] ✓', ...whence(envelope), ...type, '本机在wrap=', mine);
      trace(envelope, { ok: true, ms, how });
    },

    repeated(envelope: RelayEnvelope): void {
      trace(envelope, { ok: false, why: 'repeat' });
    },

    failed(
      envelope: RelayEnvelope,
      { session, archive }: SenderDevice,
      { reason, error, ms }: { reason: PendingReason; error: unknown; ms: number },
    ): void {
      const mine = hasWrapForDevice(envelope.bundle, ownDeviceHex);
      const tags = envelope.bundle.wraps.map(({ tag }) => (tag?.length ? short(tag) : '∅'));
      console.log(
        '[decrypt] ✗',
        ...whence(envelope),
        ...['| 本机在wrap=', mine, 'hasSession=', session !== null],
        ...['archived=', archive.entries.length, 'wraps=[', tags.join(',')],
        ...['] 本机=', ownDeviceHex.slice(0, 8), '| 错误=', messageOf(error)],
      );
      const err = messageOf(error).slice(0, ERROR_LENGTH);
      trace(envelope, { ok: false, why: reason, ms, mine, err });
    },
  };
}

const whence = ({ sender, deviceId, seq }: RelayEnvelope) => [
  'from=',
  short(sender),
  'dev=',
  short(deviceId),
  'seq=',
  seq,
];

const short = (bytes: Uint8Array): string => bytesToHex(bytes).slice(0, 8);
