import { receivedDid } from '@/lib/received-values';
import type { ChatMessage } from './chat-records';
import { REACTION_EMOJIS } from './reaction-emojis';

export { REACTION_EMOJIS } from './reaction-emojis';

/** All reactions to a message with the same emoji. */
export interface ReactionSummary {
  emoji: string;
  count: number;
  mine: boolean;
  /** Who has reacted, without this user: DIDs, or signing keys in a private group. */
  reactors: string[];
}

const UNKNOWN_RANK = 99;

/**
 * The key under which a message keeps somebody's reactions. It is the same for all spellings of a
 * DID, so that one person's emoji counts once.
 */
export const reactorKey = (reactor: string): string => receivedDid(reactor) ?? reactor;

/** Groups the reactions by emoji, in the order in which they are shown. */
export function aggregateReactions(reactions: ChatMessage['reactions'] = {}): ReactionSummary[] {
  const summaries = new Map<string, ReactionSummary>();
  for (const [reactor, emojis] of Object.entries(reactions)) {
    for (const emoji of emojis) {
      if (!emoji) continue;
      const summary = summaries.get(emoji) ?? { emoji, count: 0, mine: false, reactors: [] };
      summaries.set(emoji, summary);
      summary.count += 1;
      if (reactor === 'me') summary.mine = true;
      else summary.reactors.push(reactor);
    }
  }
  return [...summaries.values()].sort((a, b) => rankOf(a) - rankOf(b));
}

function rankOf({ emoji }: ReactionSummary): number {
  const rank = REACTION_EMOJIS.indexOf(emoji);
  return rank < 0 ? UNKNOWN_RANK : rank;
}
