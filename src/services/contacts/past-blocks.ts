/**
 * The road of a block, from the tap to the text that is shown after its end:
 *
 *     tap on "block" ──> store ──> the user's other devices
 *     a text comes ────> each device keeps it in its journal, unseen, with the start of the block
 *                        └──> asks the store whether another device has lifted the block
 *     tap on "unblock" ─> this device deletes what it has kept, because it came during the block
 *                        └──> the time of the block is noted in the account settings
 *                             └──> the store forgets the block ──> the other devices read the note,
 *                                  and show what they have kept from after the end
 *
 * Without a network, the store hears of a tap later, but the note has the time of the tap. What the
 * other devices have kept from during the block is deleted after 14 days.
 */

import { clockSkewMs, serverTimeNow } from '@/core/server-clock';
import { type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { receivedInteger } from '@/lib/received-values';
import type { SettingsBlob } from '@/services/account/account-settings';
import * as accountSettings from '@/services/account/account-settings';
import { isPassing } from '@/services/http/refusals';

/** Stores keep messages for a limited time, so the oldest blocks are needed least. */
const MOST_KEPT = 200;
/** How far the clock of a phone can be off after it was compared with those of the servers. */
const COMPARED_MS = 5000;
/** The same, if the phone couldn't compare it. */
const UNSURE_MS = 2 * 60_000;

/** The time during which somebody was blocked, by the clocks of the stores. */
interface PastBlock {
  did: DidHex;
  from: number;
  /**
   * A little before the end: the phone knows the stores' time only roughly, and what was written
   * after the block must not be hidden.
   */
  until: number;
}

interface PastBlocksPorts
  extends Pick<typeof accountSettings, 'readAccountSettings' | 'updateAccountSettings'> {
  serverTimeNow(): number;
  /** Null if the phone's clock hasn't been compared with the servers' clocks. */
  clockSkewMs(): number | null;
}

/**
 * Remembers when people were blocked who no longer are. A device that was off all the time finds
 * their messages in the store, but must not show what they wrote meanwhile. The identity's devices
 * share this list in the encrypted account settings.
 */
export function createPastBlocks(ports: PastBlocksPorts) {
  let held: { owner: DidHex; blocks: PastBlock[] } = { owner: '', blocks: [] };
  /**
   * When each block began that holds, or did when it was last listed, and when that was, by the
   * clocks of the stores.
   */
  const listed = new Map<DidHex, { from: number; at: number }>();

  return {
    async loadPastBlocks(owner: Did): Promise<void> {
      const body = didHex(owner);
      if (held.owner !== body) held = { owner: body, blocks: [] };
      const settings = await ports
        .readAccountSettings(owner)
        .catch(logFailure('[contacts] past blocks not loaded:'));
      if (settings?.blob && held.owner === body) {
        held = { owner: body, blocks: blocksIn(settings.blob) };
      }
    },

    /**
     * Call this before the store forgets the block. `from` is the time at which it began. If the
     * store doesn't name that, it is 0: the block isn't noted then, because it would hide everything
     * that was written before it, too. `liftedAt` is when the user lifted it, by this phone's clock:
     * without a network, only now can that clock be compared with those of the stores. Rejects if the
     * same may succeed later.
     */
    async notePastBlock(owner: Did, peer: Did, from: number, liftedAt: number): Promise<void> {
      if (from === 0) return;
      const skewMs = ports.clockSkewMs();
      // The phone's clock may have been hours ahead when the user lifted the block.
      const end = Math.min(liftedAt - (skewMs ?? 0), ports.serverTimeNow());
      const until = end - (skewMs === null ? UNSURE_MS : COMPARED_MS);
      const past = { did: didHex(peer), from, until };
      // This device may fetch what came during the block before it loads the list again.
      if (held.owner === didHex(owner)) held.blocks.push(past);
      const isOther = ({ did, from: other }: PastBlock) => did !== past.did || other !== from;
      await ports
        .updateAccountSettings(owner, ({ blob, canEncrypt }) => {
          if (!blob || !canEncrypt) return undefined;
          const pastBlocks = [...blocksIn(blob).filter(isOther), past].slice(-MOST_KEPT);
          return { blob: { ...blob, pastBlocks } };
        })
        .catch((error) => {
          if (isPassing(error)) throw error;
          logFailure('[contacts] past block not noted:')(error);
        });
    },

    /** `time` is the time at which a store got the message. */
    wasBlockedAt: (peer: Did, time: number): boolean =>
      held.blocks.some(
        ({ did, from, until }) => did === didHex(peer) && from <= time && time < until,
      ),

    noteBlocks(blocks: readonly { blockedDid: Did; createdAt: number }[]): void {
      const at = ports.serverTimeNow();
      for (const { blockedDid, createdAt } of blocks) {
        listed.set(didHex(blockedDid), { from: createdAt, at });
      }
    },

    /** When the peer's block began, or 0 if the store doesn't say that. */
    startOfBlock: (peer: Did): number => listed.get(didHex(peer))?.from ?? 0,

    /**
     * Whether the block that began at `start` had ended at this time. The peer's other blocks say
     * nothing about it. Ask only if the peer isn't blocked any more.
     */
    hadBlockEnded(peer: Did, start: number, time: number): boolean {
      const body = didHex(peer);
      const past = held.blocks.find(({ did, from }) => did === body && from === start);
      if (past) return past.until <= time;
      // The end wasn't noted, or the note can't be read now. What came after the store had last listed
      // the block may have come after its end, and must not be lost.
      const last = listed.get(body);
      return last?.from === start && last.at < time;
    },
  };
}

function blocksIn({ pastBlocks }: SettingsBlob): PastBlock[] {
  if (!Array.isArray(pastBlocks)) return [];
  return pastBlocks.flatMap((entry) => {
    const { did, from, until } = Object(entry) as Record<string, unknown>;
    const times = { from: receivedInteger(from), until: receivedInteger(until) };
    if (typeof did !== 'string' || times.from === undefined || times.until === undefined) return [];
    return { did, from: times.from, until: times.until };
  });
}

export const {
  loadPastBlocks,
  notePastBlock,
  wasBlockedAt,
  noteBlocks,
  startOfBlock,
  hadBlockEnded,
} = createPastBlocks({
  ...accountSettings,
  ...{ serverTimeNow, clockSkewMs },
});
