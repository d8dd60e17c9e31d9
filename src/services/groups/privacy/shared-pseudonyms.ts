import { hexToBytes } from '@noble/hashes/utils.js';
import { createSnapshot } from '@/lib/snapshot';
import type { ChatMessage } from '@/services/chat/chat-records';
import { pseudonymOf } from '@/services/crypto/social-crypto';

/** Nobody can try enough keys to get this many letters of somebody else's pseudonym. */
const LONG = 10;

type Author = Pick<ChatMessage, 'senderSignPub' | 'pseudonym'>;

/**
 * The pseudonyms that several members of a private group have, by group. Anybody can try new keys
 * for a minute until one has the five letters of another member.
 */
export const sharedPseudonyms = createSnapshot<ReadonlyMap<string, ReadonlySet<string>>>(new Map());

/** Looks for members with the same pseudonym in the list that the group's store has sent. */
export function noteMembers(groupId: string, signPubs: readonly string[]): void {
  const members = [...new Set(signPubs)].map((senderSignPub) => ({
    senderSignPub,
    pseudonym: pseudonymOf(groupId, hexToBytes(senderSignPub)),
  }));
  const shared = sharedAmong(members);
  const known = sharedPseudonyms.get();
  if (shared.size > 0) sharedPseudonyms.set(new Map(known).set(groupId, shared));
}

/** The letters to show for a member: more of them if another member has the same. */
export const distinctPseudonym = (
  groupId: string,
  signPub: string,
  pseudonym: string,
  shared = sharedPseudonyms.get().get(groupId),
): string => (shared?.has(pseudonym) ? pseudonymOf(groupId, hexToBytes(signPub), LONG) : pseudonym);

/**
 * Gives more letters to authors who share a pseudonym, also if only the messages show that, as the
 * list of members isn't known without a connection. Nearly always, this returns `messages` itself.
 */
export function withDistinctAuthors<M extends Author>(
  groupId: string,
  messages: M[],
  listed: ReadonlySet<string> = new Set(),
): M[] {
  const shared = new Set([...listed, ...sharedAmong(messages)]);
  if (shared.size === 0) return messages;
  return messages.map((message) => {
    const { senderSignPub, pseudonym } = message;
    if (!senderSignPub || !pseudonym || !shared.has(pseudonym)) return message;
    return { ...message, pseudonym: distinctPseudonym(groupId, senderSignPub, pseudonym, shared) };
  });
}

function sharedAmong(authors: readonly Author[]): Set<string> {
  const owners = new Map<string, string>();
  const shared = new Set<string>();
  for (const { senderSignPub, pseudonym } of authors) {
    if (!senderSignPub || !pseudonym) continue;
    if ((owners.get(pseudonym) ?? senderSignPub) !== senderSignPub) shared.add(pseudonym);
    owners.set(pseudonym, senderSignPub);
  }
  return shared;
}
