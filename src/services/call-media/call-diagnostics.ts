import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { t } from '@/i18n/i18n';
import { canonicalDid, type Did } from '@/lib/did';
import type { SfuKeyProvider } from '@/platform/calls/sfu-media.types';
import {
  decodeMeetingId,
  deriveSframeSender,
  encodeMeetingId,
  generateMeetingId,
  generateMeetingSecret,
} from '@/services/crypto/meeting-keys';
import { type DeviceSession, loadDeviceSession } from '@/services/e2ee/device-session';
import { createTokenSigner } from '@/services/sfu/room-token';
import type { SfuConnection } from '@/services/sfu/sfu-connect';
import { connectToSfu, disconnectFromSfu } from '@/services/sfu/sfu-connection';

interface DiagnosticsPorts {
  loadDeviceSession(): Promise<DeviceSession | null>;
  connectToSfu: typeof connectToSfu;
  disconnectFromSfu: typeof disconnectFromSfu;
}

type Log = (line: string) => void;

/** The data that testers exchange outside the app to meet in a room. */
export interface TestRoom {
  meetingId: string;
  /** The meeting's secret, 32 bytes in hex. */
  mms: string;
}

export type CallDiagnostics = ReturnType<typeof createCallDiagnostics>;

/** Enters a media room without a call, to test servers and keys. */
export function createCallDiagnostics(ports: DiagnosticsPorts) {
  let session: DeviceSession | null = null;
  let keyProvider: SfuKeyProvider | undefined;

  /** Sets the media keys of the given senders in the room. */
  async function injectKeys(
    { meetingId, mms }: TestRoom,
    dids: readonly Did[],
    log: Log,
  ): Promise<void> {
    if (!keyProvider) throw new Error('KeyProvider unavailable');
    const secret = secretOf(mms);
    const id = decodeMeetingId(meetingId.trim());
    for (const did of dids) {
      const { key, keyIndex } = deriveSframeSender(secret, id, did, 0);
      await keyProvider.setKey(did, key, keyIndex);
      log(`setKey ${did.slice(0, 18)}… keyIndex=${keyIndex}`);
    }
    log(t('✓ 已注入 {length} 把 K_send', { length: dids.length }));
  }

  return {
    async loadIdentity(): Promise<{ did: Did } | null> {
      session = await ports.loadDeviceSession();
      return session && { did: session.did };
    },

    hasKeyProvider: (): boolean => keyProvider !== undefined,

    /**
     * Enters the room. If `withKeys` is false, this device's key isn't set. The others should then
     * get no sound or picture from it, which proves that nothing is sent unencrypted.
     */
    async connect(room: TestRoom, withKeys: boolean, log: Log): Promise<SfuConnection> {
      if (!session) throw new Error('Device session unavailable');
      const { did } = session;
      // An invalid secret has to fail here: the error message quotes it, and errors inside
      // `connectToSfu` are logged.
      if (withKeys) secretOf(room.mms);
      return ports.connectToSfu({
        meetingId: room.meetingId,
        senderDid: did,
        signer: createTokenSigner(session),
        async onKeyProvider(provider) {
          keyProvider = provider;
          if (withKeys) await injectKeys(room, [canonicalDid(did)], log);
          else log(t('… 跳过 K_send 注入(负向验证:预期看到雪花)'));
        },
      });
    },

    injectKeys,

    async disconnect(): Promise<void> {
      await ports.disconnectFromSfu();
      keyProvider = undefined;
    },
  };
}

export const newTestMeetingId = (): string => encodeMeetingId(generateMeetingId());
export const newTestSecret = (): string => bytesToHex(generateMeetingSecret());

function secretOf(hex: string): Uint8Array {
  try {
    return hexToBytes(hex.trim().replace(/^0x/i, ''));
  } catch {
    throw new Error(t('不是合法 hex:{hex}', { hex }));
  }
}

export const createMobileCallDiagnostics = (): CallDiagnostics =>
  createCallDiagnostics({ loadDeviceSession, connectToSfu, disconnectFromSfu });
