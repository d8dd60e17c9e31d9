import type { Did } from '@/lib/did';
import type { MessageSearchHit } from '@/services/chat/chat-records';

export interface HitGroup {
  convId: string;
  peerDid: Did;
  convName?: string;
  /** Newest first. */
  hits: MessageSearchHit[];
  latest: MessageSearchHit;
  count: number;
}

/** Groups search results by conversation. The one with the newest result comes first. */
export function groupHitsByConversation(found: readonly MessageSearchHit[]): HitGroup[] {
  const groups = new Map<string, HitGroup>();
  for (const latest of [...found].sort(newestFirst)) {
    const { convId, peerDid, convName } = latest;
    const group = groups.get(convId) ?? { convId, peerDid, convName, hits: [], latest, count: 0 };
    groups.set(convId, group);
    group.count = group.hits.push(latest);
  }
  return [...groups.values()];
}

const newestFirst = (a: MessageSearchHit, b: MessageSearchHit): number => b.ts - a.ts;

/** Whether the text contains the keyword, ignoring case. An empty keyword is never found. */
export const matchesKeyword = (text?: string | null, keyword?: string | null): boolean =>
  !!text && !!keyword && text.toLowerCase().includes(keyword.toLowerCase());
