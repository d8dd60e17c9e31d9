import { chatPendingInbound } from '@/core/message-deps';
import { serverTimeNow } from '@/core/server-clock';
import { createBreather } from '@/lib/breather';
import { canonicalDid, type DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import {
  loadArchive,
  loadPeerSeq,
  loadSessionGen,
  savePeerSeq,
} from '@/services/e2ee/ratchet-store';
import { type DecryptorDeps, prepareDecryptor } from '@/services/relay/decryptor';
import {
  isCountable,
  isHopeless,
  type PendingReason,
  retryDue,
} from '@/services/relay/inbound/protocol-policy';
import { envelopeFromMessage, type RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import { withSessionLock } from '@/services/relay/session-lock';
import { decodeMessage } from '@/services/wire/relay-codec';
import type { PendingHead, PendingInboundItem } from './create-pending-inbound-dao';

interface RetryOutcome {
  /** The messages that could be decrypted this time, sorted by sequence number. */
  recovered: RelayEnvelope[];
  stillPending: number;
  /**
   * The number of failed attempts for the message that has failed most often. Counts only messages
   * that the current encryption session with the sender's device should have decrypted.
   */
  maxTries: number;
  /** Messages that this device no longer tries to decrypt. */
  hopeless: PendingInboundItem[];
}

/**
 * The state of the encryption sessions with a sender's device. It decides which of that device's
 * messages this device tries again to decrypt.
 */
interface Standing {
  gens: readonly number[];
  currentGen: number;
  /**
   * The highest sequence number among the sending device's decrypted messages. An older message is
   * given up if one more attempt to decrypt it fails, unless it still waits for keys.
   */
  cutoff: number;
}

interface Failure {
  row: PendingInboundItem;
  reason: PendingReason;
}

/** Tries again to decrypt the messages from a sender's device that are in the journal. */
export async function retryPendingFor(
  deps: DecryptorDeps,
  sender: DidHex,
  deviceHex: string,
): Promise<RetryOutcome> {
  const outcome = await withSessionLock(
    () => deps.receiveBatches.run(() => retry(deps, sender, deviceHex)),
    { ikPub: deps.ikPub },
  );
  return outcome ?? { recovered: [], stillPending: 0, maxTries: 0, hopeless: [] };
}

async function retry(
  deps: DecryptorDeps,
  sender: DidHex,
  deviceHex: string,
): Promise<RetryOutcome> {
  const journal = await chatPendingInbound().open(canonicalDid(deps.selfDidHex));
  const listed = await journal?.listByDevice(sender, deviceHex).catch(() => []);
  const rows = (listed ?? []).filter(({ isOpened }) => !isOpened);
  const none = { recovered: [], stillPending: rows.length, maxTries: 0, hopeless: [] };
  if (!journal || rows.length === 0) return none;

  const standing = await standingOf(sender, deviceHex);
  const { currentGen, cutoff: formerCutoff } = standing;
  const due = rows.filter((row) => isWorthATry(row, standing));
  const held = (await journal.read(due).catch(() => [])).flatMap(decodeRow);
  if (held.length === 0) return none;

  const decryptor = await prepareDecryptor(
    deps,
    held.map(({ envelope }) => envelope),
  );
  const breathe = createBreather();
  const opened: { row: PendingInboundItem; envelope: RelayEnvelope; plaintext: Uint8Array }[] = [];
  const failures: Failure[] = [];
  for (const { row, envelope } of held) {
    await breathe();
    const plaintext = decryptor.decrypt(envelope);
    if (plaintext) opened.push({ row, envelope, plaintext });
    else failures.push({ row, reason: decryptor.failReason(envelope) ?? 'crypto' });
  }
  const note = ({ row }: Failure, reason: PendingReason) =>
    journal.notePendingFailure(row.id, reason, row.peerDid).catch(() => {});
  for (const failure of failures) await note(failure, failure.reason);

  try {
    // The plaintexts are saved before the sessions, because a changed session can't decrypt the
    // same message again.
    await journal.journalBatch(
      opened.map(({ row, plaintext }) => ({ ...row, plaintext, reason: null })),
    );
  } catch (error) {
    logFailure('[pending] 重解结果回写失败,本轮作废(会话未推进,下次再解):')(error);
    return { ...none, maxTries: mostTries(failures, currentGen, formerCutoff) };
  }
  await decryptor.flush().catch(logFailure('[pending] 重解后会话落盘失败(结果已在账上):'));

  const cutoff = Math.max(formerCutoff, ...opened.map(({ row }) => row.seq));
  if (cutoff > formerCutoff) await savePeerSeq(sender, deviceHex, cutoff);
  const hopeless = failures.filter(({ row, reason }) =>
    isHopeless({ seq: row.seq, tries: row.tries + 1 }, reason, cutoff),
  );
  for (const failure of hopeless) await note(failure, 'hopeless');
  return {
    recovered: opened.map(({ envelope, plaintext }) => ({ ...envelope, plaintext })),
    stillPending: rows.length - opened.length,
    maxTries: mostTries(failures, currentGen, cutoff),
    hopeless: hopeless.map(({ row }) => row),
  };
}

/** Returns which undecrypted messages from one sending device should be tried again now. */
export async function duePending(rows: readonly [PendingHead, ...PendingHead[]]) {
  const [{ senderHex, deviceHex }] = rows;
  const standing = await standingOf(senderHex, deviceHex);
  return rows.filter((row) => isWorthATry(row, standing));
}

async function standingOf(sender: DidHex, deviceHex: string): Promise<Standing> {
  const currentGen = await loadSessionGen(sender, deviceHex);
  const cutoff = (await loadPeerSeq(sender, deviceHex)) ?? -1;
  const archive = await loadArchive(sender, deviceHex).catch(() => ({ entries: [] }));
  return { gens: [-1, currentGen, ...archive.entries.map(({ gen }) => gen)], currentGen, cutoff };
}

/**
 * Whether to try again now to decrypt a message. Usually the pause after the last attempt must be
 * over, and the message's session must still exist. But once a newer message was decrypted, a last
 * attempt follows at once, so that the user soon learns if the message is lost.
 */
function isWorthATry(row: PendingHead, { gens, cutoff }: Standing): boolean {
  const isCounted = isCountable(row.reason);
  if (isCounted && row.seq <= cutoff) return true;
  return (gens.includes(row.gen) || !isCounted) && retryDue(row, serverTimeNow());
}

/**
 * Reads a message that couldn't be decrypted yet from its row in the journal. A row that can't be
 * read gives nothing and stays until it expires.
 */
export function decodeRow(row: PendingInboundItem) {
  try {
    return [{ row, envelope: envelopeFromMessage(decodeMessage(row.wire)) }];
  } catch {
    console.warn('[pending] 待解行字节解析不了,保留待终局:', row.id);
    return [];
  }
}

/**
 * The most failed attempts at any one message that the current session should have decrypted.
 * Messages older than the newest decrypted one don't count.
 */
function mostTries(failures: readonly Failure[], currentGen: number, cutoff: number): number {
  const telling = failures.filter(
    ({ row, reason }) => isCountable(reason) && row.gen === currentGen && row.seq > cutoff,
  );
  return Math.max(0, ...telling.map(({ row }) => row.tries + 1));
}
