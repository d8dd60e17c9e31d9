import { type Did, type DidHex, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { receivedInteger } from '@/lib/received-values';
import type * as Settings from '@/services/account/account-settings';
import type { SettingsBlob } from '@/services/account/account-settings';

/** Stores keep messages for a limited time, so the oldest blocks are needed least. */
const MOST_KEPT = 200;
/**
 * How far the clocks of a phone and a store can be apart. What was written so shortly after the
 * beginning of a block, or before its end, is shown, because it may really come from before or after
 * it.
 */
const APART_MS = 2 * 60_000;

/** The time during which somebody was blocked. */
interface PastBlock {
  did: DidHex;
  from: number;
  until: number;
}

interface PastBlocksPorts
  extends Pick<typeof Settings, 'readAccountSettings' | 'updateAccountSettings'> {
  serverTimeNow(): number;
}

/**
 * Remembers when people were blocked who no longer are. A device that was off all the time finds
 * their messages in the store, but must not show what they wrote meanwhile. The identity's devices
 * share this list in the encrypted account settings. If they can't be read or changed, this is only
 * logged.
 */
export function createPastBlocks(ports: PastBlocksPorts) {
  let held: { owner: DidHex; blocks: PastBlock[] } = { owner: '', blocks: [] };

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

    /** Call this before the store forgets that the person is blocked since `from`. */
    async notePastBlock(owner: Did, peer: Did, from: number): Promise<void> {
      const past = { did: didHex(peer), from, until: ports.serverTimeNow() };
      const isOther = ({ did, from: other }: PastBlock) => did !== past.did || other !== from;
      await ports
        .updateAccountSettings(owner, ({ blob, canEncrypt }) => {
          if (!blob || !canEncrypt) return undefined;
          const pastBlocks = [...blocksIn(blob).filter(isOther), past].slice(-MOST_KEPT);
          return { blob: { ...blob, pastBlocks } };
        })
        .catch(logFailure('[contacts] past block not noted:'));
    },

    wasBlockedAt: (peer: Did, time: number): boolean =>
      held.blocks.some(
        ({ did, from, until }) =>
          did === didHex(peer) && from + APART_MS <= time && time < until - APART_MS,
      ),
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
