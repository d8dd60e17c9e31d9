import { CodedError } from '@/lib/errors';
import type { RatchetSession } from '@/services/crypto';
import { ARCHIVE_TTL_MS, type SessionArchive } from '@/services/e2ee/session-archive';
import type { RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import type { OwnDeviceKeys } from '@/services/relay/own-device-keys';
import { drHeaderForDevice } from '@/services/relay/wire-bundle';
import { decryptEnvelope, handshakeFor, type SenderKeys } from './decrypt-envelope';

/** The code of the error if a message's handshake belongs to a session that ended long ago. */
export const HANDSHAKE_SPENT = 'ERR_HANDSHAKE_SPENT';
const MAX_ANSWERED = 50;

/**
 * What is stored for a sending device. Each decrypted message changes it, and `changes` names the
 * parts to save. An "answer" among them means that the session is new and answers the peer's
 * handshake.
 */
export interface SenderDevice {
  session: RatchetSession | null;
  archive: SessionArchive;
  /** Counts how often the session was replaced. */
  gen: number;
  /**
   * The highest number of a message decrypted from the sending device: -1 if there is none, null if
   * the stored number couldn't be read.
   */
  highestSeq: number | null;
  /** Whether this device has sent a handshake that the other one hasn't answered yet. */
  owesAnswer: boolean;
  changes: Set<'session' | 'archive' | 'generation' | 'handshake' | 'answer'>;
}

export interface OpeningKeys extends SenderKeys {
  selfDevKeys: OwnDeviceKeys;
  /**
   * Whether this device's session is kept if both sides began one at the same time. For the other
   * side, the value is the opposite.
   */
  ownSortsFirst: boolean;
  now: number;
}

/** Thrown if a message's handshake may be outdated, and storage can't be read now to find out. */
export class StorageWait extends Error {
  override readonly name = 'StorageWait';

  constructor() {
    super('decrypt: 水位读不到,无法判断握手新旧,暂不处理');
  }
}

/**
 * Decrypts a message with the current session, a retired one, or a new one that its handshake
 * begins. Old messages may arrive at any time, so only a newer message changes which session is the
 * current one. Fails if no session fits. `how` is for the log.
 */
export function openWithSomeSession(
  envelope: RelayEnvelope,
  device: SenderDevice,
  keys: OpeningKeys,
): { plaintext: Uint8Array; how: string } {
  const current = device.session && openWith(envelope, device.session, keys);
  if (current) {
    device.changes.add('session');
    settleHandshake(device);
    return { plaintext: current, how: '复用会话' };
  }
  return openFromArchive(envelope, device, keys) ?? openWithHandshake(envelope, device, keys);
}

function openWith(
  envelope: RelayEnvelope,
  session: RatchetSession,
  keys: OpeningKeys,
): Uint8Array | null {
  try {
    return decryptEnvelope(envelope, { ...keys, session, allowRebuild: false }).plaintext;
  } catch {
    return null;
  }
}

function openFromArchive(envelope: RelayEnvelope, device: SenderDevice, keys: OpeningKeys) {
  const { archive, changes } = device;
  for (const entry of likeliestFirst(envelope, archive.entries, keys.selfDevKeys.deviceId)) {
    const plaintext = openWith(envelope, entry.s, keys);
    if (!plaintext) continue;

    changes.add('archive');
    // Whether this device gives up its own session for the other's. If both wait for an answer to
    // their own handshake, one of them has to.
    const givesWay = device.owesAnswer && !keys.ownSortsFirst;
    const mayReplace = givesWay || !handshakeFor(envelope, keys.selfDevKeys.deviceId);
    if (!mayReplace || !isNewest(envelope, device)) return { plaintext, how: '归档会话' };

    archive.entries = archive.entries.filter((other) => other !== entry);
    changes.delete('answer');
    replaceSession(device, entry.s, entry.id, keys.now);
    return { plaintext, how: '归档会话转为当前会话' };
  }
  return null;
}

function openWithHandshake(envelope: RelayEnvelope, device: SenderDevice, keys: OpeningKeys) {
  const { session: current, archive, changes, gen } = device;
  const handshake = handshakeFor(envelope, keys.selfDevKeys.deviceId);
  if (!handshake) throw new Error('decrypt: 当前与归档会话都解不开,且无本设备 init');
  if (current && device.highestSeq === null) throw new StorageWait();

  const id = handshake.ekPub;
  if (id === archive.currentId || archive.entries.some((entry) => entry.id === id)) {
    throw new Error('decrypt: 该握手已应答过,对应会话解不开这条(密钥已消耗)');
  }
  const { answered = [] } = archive;
  const before = answered.find((other) => other.id === id);
  // Refuses an old message that somebody has saved and sent again: its handshake was answered long
  // ago, and newer messages were decrypted since. No store keeps messages for so long. The user may
  // have deleted this one, so it must not come back.
  const isFormer = envelope.seq <= (device.highestSeq ?? -1);
  if (before && isFormer && keys.now - before.at >= ARCHIVE_TTL_MS) {
    throw new CodedError(HANDSHAKE_SPENT);
  }
  const { plaintext, session } = decryptEnvelope(envelope, { ...keys, session: null });
  if (!before) archive.answered = [{ id, at: keys.now }, ...answered].slice(0, MAX_ANSWERED);
  changes.add('archive');

  if (!current) {
    device.session = session;
    archive.currentId = id;
    changes.add('session').add('answer');
    return { plaintext, how: '首包建会话' };
  }
  // If both devices have begun a session at once, the one with the lower address keeps its own. It
  // takes the other's session, though, if both devices belong to the same user, because the other
  // one may never answer, or if the peer has already begun a second session, because the peer may
  // then be unable to decrypt this device's messages.
  const isSecond = archive.entries.some((entry) => entry.id && entry.gen === gen);
  const isCrossed = device.owesAnswer && keys.ownSortsFirst && !keys.isOwn && !isSecond;
  if (isNewest(envelope, device) && !isCrossed) {
    replaceSession(device, session, id, keys.now);
    changes.add('answer');
    return { plaintext, how: '据新 HELLO 重建会话(原会话归档)' };
  }
  archive.entries.unshift({ id, gen, at: keys.now, s: session });
  const how = isCrossed ? '交叉握手:保留本端会话,对端会话归档' : '旧消息的握手:建归档会话';
  return { plaintext, how };
}

/** Retires the current session and sets the new one, which began with the handshake `id`. */
function replaceSession(
  device: SenderDevice,
  session: RatchetSession,
  id: string | undefined,
  now: number,
): void {
  const { session: former, archive, gen, changes } = device;
  const { currentId } = archive;
  if (former) {
    archive.entries.unshift({ ...(currentId && { id: currentId }), gen, at: now, s: former });
  }
  archive.currentId = id;
  device.session = session;
  for (const change of ['archive', 'session', 'generation'] as const) changes.add(change);
  settleHandshake(device);
}

function settleHandshake(device: SenderDevice): void {
  if (!device.owesAnswer) return;
  device.owesAnswer = false;
  device.changes.add('handshake');
}

const isNewest = ({ seq }: RelayEnvelope, { highestSeq }: SenderDevice): boolean =>
  highestSeq !== null && seq > highestSeq;

/**
 * Sorts the sessions by how likely they can decrypt the message. Those that know its ratchet key
 * come first.
 */
function likeliestFirst(
  { bundle }: RelayEnvelope,
  entries: SessionArchive['entries'],
  deviceHex: string,
): SessionArchive['entries'] {
  const ratchetKey = drHeaderForDevice(bundle, deviceHex)?.dhPub;
  const knowsKey = ({ s }: SessionArchive['entries'][number]) =>
    s.dhr === ratchetKey ||
    Array.from(s.skipped.keys()).some((name) => name.startsWith(`${ratchetKey}:`));
  return [...entries.filter(knowsKey), ...entries.filter((entry) => !knowsKey(entry))];
}
