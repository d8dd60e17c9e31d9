import { createQueue } from '@/lib/queue';
import { pause } from '@/lib/wait';
import type { DeviceSession } from './create-device-session';

const LIST_KEY = 'e2ee.public-key-diagnostics.v1';
const MAX_ENTRIES = 64;
const MAX_REMEMBERED = 128;
/** A device's one-time prekeys add up over the years, and every note rewrites the whole list. */
const MAX_LIST_LENGTH = 500_000;
/** A group's new key goes to hundreds of devices in a row. */
const GATHER_MS = 1000;

/** What others may know of a device's keys. All hex. */
export interface PublicKeySnapshot {
  deviceId: string;
  /** Empty when it isn't known. */
  spkPub: string;
  opks: string[];
}

interface StringStore {
  getString(key: string): Promise<string | null>;
  setString(key: string, text: string): Promise<void>;
  remove(key: string): Promise<void>;
}

/**
 * When two devices disagree about keys, this tells which ones each side held or met, and when.
 * Nothing secret goes in.
 */
export function createKeyDiagnostics(
  { getString, setString, remove }: StringStore,
  now: () => number,
  gather = () => pause(GATHER_MS),
) {
  /** What was last noted of an event and device, so that the same isn't noted at every start. */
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

    /** Nobody can tell for which identity of this phone another's device was met. */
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
