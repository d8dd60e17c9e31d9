import { createQueue } from '@/lib/queue';
import { pause } from '@/lib/wait';
import type { DeviceSession } from './create-device-session';

const LIST_KEY = 'e2ee.public-key-diagnostics.v1';
const MAX_ENTRIES = 64;
const MAX_REMEMBERED = 128;
/**
 * The most characters that the stored diagnostics may have. Each new entry rewrites them all, and
 * entries grow over the years because they contain all one-time prekeys.
 */
const MAX_LIST_LENGTH = 500_000;
/**
 * New entries of the diagnostics are collected for this time and written together. There may be
 * hundreds, because sending a group key makes one for each device.
 */
const GATHER_MS = 1000;

/** The public keys of a device, in hexadecimal. */
export interface PublicKeySnapshot {
  deviceId: string;
  /** The device's signed prekey. Empty if it is unknown. */
  spkPub: string;
  opks: string[];
}

interface StringStore {
  getString(key: string): Promise<string | null>;
  setString(key: string, text: string): Promise<void>;
  remove(key: string): Promise<void>;
}

/**
 * Records when this device has used or seen which public keys. This helps to find out why two
 * devices disagree about their keys. Secret keys are never recorded.
 */
export function createKeyDiagnostics(
  { getString, setString, remove }: StringStore,
  now: () => number,
  gather = () => pause(GATHER_MS),
) {
  /**
   * The keys that were last recorded for each event and device, so that unchanged ones aren't
   * recorded again.
   */
  const remembered = new Map<string, string>();
  const queue = createQueue();
  let waiting: object[] = [];

  async function appendWaiting(): Promise<void> {
    await gather();
    const entries = waiting;
    waiting = [];
    if (entries.length === 0) return;
    const stored: unknown = JSON.parse((await getString(LIST_KEY)) || '[]');
    const all = [...(Array.isArray(stored) ? stored : []), ...entries];
    const texts = all.slice(-MAX_ENTRIES).map((item) => JSON.stringify(item));
    while (texts.length > 1 && texts.join().length > MAX_LIST_LENGTH) texts.shift();
    await setString(LIST_KEY, `[${texts}]`);
  }

  return {
    keyDiagnostic(event: string, { deviceId, spkPub, opks }: PublicKeySnapshot): void {
      const content = { event, deviceId, spkPub, opks: [...opks] };
      const text = JSON.stringify(content);
      const key = `${event}:${deviceId}`;
      if (remembered.get(key) === text) return;

      remembered.set(key, text);
      const [oldest] = remembered.keys();
      if (remembered.size > MAX_REMEMBERED && oldest) remembered.delete(oldest);

      const entry = { t: now(), ...content };
      console.log('[key-diagnostic]', JSON.stringify(entry));
      waiting.push(entry);
      if (waiting.length > 1) return;
      queue(appendWaiting).catch(() =>
        console.warn('[key-diagnostic] public snapshot could not be persisted'),
      );
    },

    /**
     * Called when an identity is removed from this device. Removes all entries, because they don't
     * say whose they are.
     */
    clearKeyDiagnostics: (): Promise<void> =>
      queue(async () => {
        waiting = [];
        remembered.clear();
        await remove(LIST_KEY);
      }),
  };
}

export const publicKeySnapshot = ({
  deviceId,
  spkPub,
  opks,
}: Pick<DeviceSession, 'deviceId' | 'spkPub' | 'opks'>): PublicKeySnapshot => ({
  deviceId,
  spkPub,
  opks: (opks ?? []).map(({ pub }) => pub),
});
