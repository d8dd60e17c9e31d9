import { frameContactCard, frameInviteCard } from '@/services/chat/codecs/cards';
import type { ForwardItem } from '@/state/forward-buffer';

/**
 * As the address of the forward screen has them. Addresses get into the browser's history and to the
 * web server, so whatever is secret comes in the forward buffer.
 */
export interface ForwardParams {
  /** The invitation to a group. That to a private one waits in the forward buffer. */
  gid?: string;
  ver?: string;
  name?: string;
  count?: string;
  expiry?: string;
  /** Somebody's card. */
  cardDid?: string;
  cardName?: string;
  /** "1" for what is in the forward buffer. */
  forward?: string;
}

/** The texts that each chosen chat gets. */
export function forwardPayload(params: ForwardParams, taken: readonly ForwardItem[]): string[] {
  const { gid, name = '', cardDid, cardName } = params;
  if (params.forward === '1') return taken.map(({ text }) => text);
  if (cardDid) return [frameContactCard({ did: cardDid, ...(cardName && { name: cardName }) })];
  if (!gid) return [];
  const expiry = wholeNumber(params.expiry);
  return [
    frameInviteCard({
      ...{ gid, name, ver: wholeNumber(params.ver), count: wholeNumber(params.count) },
      ...(expiry > 0 && { expiry }),
    }),
  ];
}

const wholeNumber = (text = ''): number => (/^\d+$/.test(text) ? Number(text) : 0);
