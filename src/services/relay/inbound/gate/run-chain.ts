import { bytesToHex } from '@noble/hashes/utils.js';
import { chatDiag } from '@/core/message-deps';
import { serverTimeNow } from '@/core/server-clock';
import { addSyncMs, bumpSync, noteWrapIndex, timed } from '@/diagnostics/sync-timing';
import { logFailure } from '@/lib/errors';
import { primitives } from '@/platform/primitives';
import { loadPeerSeq, saveChainProgress, savePeerSeq } from '@/services/e2ee/ratchet-store';
import { isCallMessageType } from '@/services/relay/call-signal';
import { isOrderFreeControl } from '@/services/relay/inbound/inbound-kinds';
import type { PeerDeviceAddress, RelayEnvelope } from '@/services/relay/inbound/relay-envelope';
import { wrapIndexForDevice } from '@/services/relay/wire-bundle';
import { isReceiptType } from '@/services/wire/message-kinds';
import { encodeBundle } from '@/services/wire/relay-codec';
import type { BypassBackoff } from './bypass-backoff';
import { type Chain, NO_CHAIN } from './gate-chains';

/**
 * How far before its turn a message may be decrypted. The ratchet can skip only a limited number of
 * messages.
 */
export const BYPASS_MAX_LOOKAHEAD = 200;

/** A missing message is given up once this many pages from the store have come without it. */
const GAP_ROUNDS = 3;
const UNOPENED_MAX = 256;

/**
 * Messages that aren't newer than the saved time of the last decrypted one may count as repeats. No
 * signature covers a message's time, so the saved one is at most this far ahead of the server's.
 * Otherwise a false time would make all later messages look like repeats.
 */
const CLOCK_AHEAD_MS = 60_000;

/** A received message and its number among those that its device has sent in a row. */
export interface Placed {
  position: number;
  entry: RelayEnvelope;
}

/** What is needed to decrypt a batch of received messages. All chains in the batch share it. */
export interface GateRun {
  /** Decrypts a message. Null if that isn't possible. */
  decrypt(envelope: RelayEnvelope): Uint8Array | null;
  ownDeviceHex: string | undefined;
  /** Set for messages from a store. `reachedEnd`: the store has no more. */
  page: { reachedEnd: boolean } | undefined;
  onCallSignal: ((envelope: RelayEnvelope) => Promise<void>) | undefined;
  backoff: BypassBackoff;
  breathe(): Promise<void>;
  /**
   * Whether to leave the rest of the messages for another batch, because something urgent, such as
   * sending a text, waits for the session lock.
   */
  mustGiveWay(): boolean;
  output: RelayEnvelope[];
  /** The devices that sent the messages decrypted so far. */
  opened: Set<PeerDeviceAddress>;
}

interface ChainRun extends GateRun {
  chain: Chain;
  /** The highest sequence number among the messages that `runChain` has decrypted this time. */
  highestSeq: number;
  latestTime: number;
  handled: Set<RelayEnvelope>;
}

/**
 * Takes in new messages of one chain, which a device has sent in a row. Decrypts those whose turn
 * it is and adds them to `output`. The returned function saves how far the chain has come.
 */
export async function runChain(
  chain: Chain,
  received: readonly Placed[],
  gateRun: GateRun,
): Promise<() => Promise<void>> {
  const run: ChainRun = { ...gateRun, chain, highestSeq: -1, latestTime: -1, handled: new Set() };
  const items = await tryLikelyRepeats(run, withoutFormer(chain, received));
  // The chain's position before these messages. If none of them is new, the position isn't saved
  // again: only a few chains are stored, and an old one must not displace a newer one.
  const before = chain.order.safeProgress();
  takeIn(chain, items);
  await openEarly(run, items);
  await drain(run, run.mustGiveWay);
  if (!hasMoreInTurn(chain)) {
    await skipGaps(run);
    await openOthers(run, items);
  }
  return () => saveProgress(run, before);
}

/**
 * Whether messages are left whose turn it is, because something urgent has interrupted `runChain`.
 */
export const hasMoreInTurn = ({ order }: Chain): boolean => order.peek() !== null;

/** Whether a message that `runChain` has taken in is still waiting for an earlier one. */
export const isStillWaiting = (chain: Chain, { position, entry }: Placed): boolean =>
  !isLikelyRepeat(chain, entry) && chain.order.isWaiting(position);

const isLikelyRepeat = ({ takenUpTo }: Chain, { timestamp }: RelayEnvelope): boolean =>
  timestamp <= takenUpTo;

function withoutFormer({ cutoff }: Chain, items: readonly Placed[]): readonly Placed[] {
  if (cutoff === undefined) return items;
  const fresh = items.filter(({ entry }) => entry.seq > cutoff);
  const former = items.length - fresh.length;
  if (former > 0) {
    console.log('[gate] 迁移闸:丢弃', former, '条迁移前已处理的历史(seq <=', cutoff, ')');
  }
  return fresh;
}

/**
 * Tries first to decrypt the messages that may have been decrypted before, and returns the rest. A
 * pull brings live messages again. If the chain's position is forgotten by then, such a repeat
 * would wait in vain for earlier messages. Decrypting a repeat fails, because its key is already
 * gone, and the repeat is dropped later.
 */
async function tryLikelyRepeats(run: ChainRun, items: readonly Placed[]): Promise<Placed[]> {
  const { chain } = run;
  for (const item of items) {
    if (!isLikelyRepeat(chain, item.entry) || chain.order.isDone(item.position)) continue;
    run.handled.add(item.entry);
    giveOut(run, item, await open(run, item.entry));
    chain.order.pass(item.position);
  }
  return items.filter(({ entry }) => !run.handled.has(entry));
}

function takeIn({ key, order }: Chain, items: readonly Placed[]): void {
  if (items.length === 0) return;
  const dropped = items.filter(({ position }) => order.isDone(position));
  order.intake(items);
  const waiting = order.positions();
  const list = (placed: readonly Placed[]) => placed.map(({ position }) => position).join(',');
  diag('info', '闸门 intake', {
    key,
    nextSeq: order.next(),
    in: list(items),
    dropped: list(dropped),
    buffered: waiting.length,
    bufNow: waiting.join(','),
  });
}

/**
 * Decrypts some messages before their turn: calls, which must ring at once, and notices that don't
 * depend on the order.
 */
async function openEarly(run: ChainRun, items: readonly Placed[]): Promise<void> {
  const { chain, backoff, output } = run;
  const head = chain.order.next();
  if (head === null) return;

  for (const { position, entry } of items) {
    const isCall = isCallMessageType(entry.messageType);
    const mayPass = isCall || isOrderFreeControl(entry.messageType);
    const isEarly = position > head && chain.order.isWaiting(position);
    const message = `${chain.key}#${position}`;
    if (!mayPass || !isEarly || chain.bypassed.has(position) || !backoff.isDue(message)) continue;
    if (position - head > BYPASS_MAX_LOOKAHEAD) {
      console.warn(
        `[gate] 呼叫信令超前 ${position - head} 条(>${BYPASS_MAX_LOOKAHEAD}),不旁路以免逼近 MAX_SKIP;` +
          '该来电可能来不及接(振铃窗口 60s)。根因通常是离线积压过多。',
      );
      continue;
    }

    const plaintext = await timed('gateDecrypt', () => open(run, entry));
    if (!plaintext) {
      backoff.noteFailure(message, chain.address);
      console.warn(
        `[gate] 呼叫信令旁路解密未成功(seq=${entry.seq}),留给按序路重试;不当 desync 处理`,
      );
      continue;
    }
    backoff.forget(message);
    chain.bypassed.add(position);
    run.handled.add(entry);
    const opened = { ...entry, plaintext };
    if (!isCall || !(await deliver(run, opened))) output.push(opened);
  }
}

/**
 * Hands a call signal to the code for calls before the signal's turn. Returns whether that worked.
 */
async function deliver({ onCallSignal }: ChainRun, signal: RelayEnvelope): Promise<boolean> {
  if (!onCallSignal) return false;
  try {
    await onCallSignal(signal);
    return true;
  } catch (error) {
    logFailure('[gate] 呼叫信令即时交付失败,退回随批交付:')(error);
    return false;
  }
}

/**
 * Decrypts the messages whose turn it is, and adds them to `output`. One that can't be decrypted
 * doesn't hold up the rest, since it stays in the journal.
 */
async function drain(run: ChainRun, mustStop = () => false): Promise<void> {
  const { chain, backoff, ownDeviceHex } = run;
  for (let next = chain.order.peek(); next; next = chain.order.peek()) {
    const { position, entry } = next;
    run.handled.add(entry);
    backoff.forget(`${chain.key}#${position}`);
    if (chain.bypassed.delete(position)) {
      const { key } = chain;
      diag('info', '闸门:旁路已交付,本次不重放', { key, seq: entry.seq, ord: position });
      chain.order.ack();
      continue;
    }

    if (ownDeviceHex) noteWrapIndex(wrapIndexForDevice(entry.bundle, ownDeviceHex));
    const begun = performance.now();
    const plaintext = await open(run, entry);
    addSyncMs(plaintext ? 'gateDecryptOk' : 'gateDecryptFail', performance.now() - begun);
    bumpSync('gateDecrypt');
    chain.order.ack();
    giveOut(run, next, plaintext);
    if (mustStop()) return;
  }
}

/**
 * Skips a missing message if the store was read to its end without it, or after several pages. Live
 * messages alone cause no skip, because the missing one may just be late.
 */
async function skipGaps(run: ChainRun): Promise<void> {
  const { chain, page } = run;
  const { key, order } = chain;
  const head = order.next();
  if (!page || head === null || !order.hasGap()) {
    chain.gap = undefined;
    return;
  }

  const rounds = chain.gap?.head === head ? chain.gap.rounds + 1 : 1;
  chain.gap = { head, rounds };
  const { reachedEnd } = page;
  if (rounds < GAP_ROUNDS && !reachedEnd) return;
  while (order.hasGap()) {
    const skipped = order.next();
    order.skipGap();
    const toNextSeq = order.next();
    diag('warn', '闸门跳过缺口', { key, skipped, toNextSeq, rounds, reachedEnd });
    console.warn(`[gate] 跳过队头缺口 seq=${skipped} → nextSeq=${toNextSeq}`);
    await drain(run);
  }
}

/**
 * Decrypts messages whose position in the chain is already taken: by a forged message, or because
 * the sender's phone was restored from an old copy and counts from there again. Known repeats are
 * left out.
 */
async function openOthers(run: ChainRun, items: readonly Placed[]): Promise<void> {
  for (const item of items) {
    const isLeftOver = !run.handled.has(item.entry) && run.chain.order.isDone(item.position);
    if (!isLeftOver || (await isRepeat(run, item))) continue;
    giveOut(run, item, await open(run, item.entry));
  }
}

async function isRepeat(
  { chain: { unopened, peer, deviceHex }, highestSeq }: ChainRun,
  { position, entry }: Placed,
): Promise<boolean> {
  const digest = unopened.get(position);
  if (digest !== undefined) return digest === digestOf(entry);
  return entry.seq <= highestSeq || entry.seq <= ((await loadPeerSeq(peer, deviceHex)) ?? -1);
}

async function open(run: ChainRun, envelope: RelayEnvelope): Promise<Uint8Array | null> {
  await run.breathe();
  const mayBeRepeat = isLikelyRepeat(run.chain, envelope);
  const plaintext = run.decrypt(mayBeRepeat ? { ...envelope, mayBeRepeat } : envelope);
  if (plaintext) {
    run.opened.add(run.chain.address);
    run.highestSeq = Math.max(run.highestSeq, envelope.seq);
    run.latestTime = Math.max(run.latestTime, envelope.timestamp);
  }
  return plaintext;
}

function giveOut(
  { chain: { unopened }, output }: ChainRun,
  { position, entry }: Placed,
  plaintext: Uint8Array | null,
): void {
  unopened.delete(position);
  if (!plaintext) unopened.set(position, digestOf(entry));
  const [oldest] = unopened.keys();
  if (unopened.size > UNOPENED_MAX && oldest !== undefined) unopened.delete(oldest);
  if (plaintext || !isReceiptType(entry.messageType)) output.push({ ...entry, plaintext });
}

async function saveProgress(run: ChainRun, before: number | null): Promise<void> {
  const { chain, highestSeq, latestTime } = run;
  const { peer, deviceHex, tag, order } = chain;
  const progress = order.safeProgress();
  const hasOpened = highestSeq >= 0;
  const savedSeq = await loadPeerSeq(peer, deviceHex);
  // If a message was decrypted, the progress is saved even if it hasn't changed. Without a saved
  // value, this device would later assume that an older version of the app has received these
  // messages. The same goes for a device's first messages, which may be decrypted only later.
  const mustSave = progress !== before || hasOpened || savedSeq === undefined;
  if (tag !== NO_CHAIN && progress !== null && mustSave) {
    const sealedAt = Math.min(latestTime, serverTimeNow() + CLOCK_AHEAD_MS);
    await saveChainProgress(peer, deviceHex, tag, progress, sealedAt);
  }
  if (hasOpened && highestSeq > (savedSeq ?? -1)) {
    await savePeerSeq(peer, deviceHex, highestSeq);
  }
}

const digestOf = ({ bundle }: RelayEnvelope): string =>
  bytesToHex(primitives.sha256(encodeBundle(bundle)));

function diag(level: 'info' | 'warn', message: string, details: object): void {
  const ctx = Object.fromEntries(
    Object.entries(details).map(([name, value]) => [name, `${value}`]),
  );
  chatDiag('receive', level, message, { ctx });
}
