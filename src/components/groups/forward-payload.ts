import { receivedDid } from '@/lib/received-values';
import { frameContactCard, frameInviteCard } from '@/services/chat/codecs/cards';
import type { ForwardItem } from '@/state/forward-buffer';

/**
 * The parameters in the forward screen's address. Browsers keep addresses in their history and send
 * them to the web server, so secrets are passed in memory, in the forward buffer.
 */
export interface ForwardParams {
  /**
   * Id of the group whose invitation is sent. It is also given for a private group, whose
   * invitation is in `state/forward-buffer` because it contains a secret.
   */
  gid?: string;
  ver?: string;
  name?: string;
  count?: string;
  expiry?: string;
  /** DID of the person whose contact card is sent. */
  cardDid?: string;
  cardName?: string;
  /** "1" if `state/forward-buffer` holds what is to be sent. */
  forward?: string;
}

/** The message texts that each recipient gets. */
export function forwardPayload(params: ForwardParams, taken: readonly ForwardItem[]): string[] {
  const { gid, name = '', cardDid, cardName } = params;
  if (params.forward === '1') return taken.map(({ text }) => text);
  if (cardDid) {
    const did = receivedDid(cardDid);
    return did ? [frameContactCard({ did, ...(cardName && { name: cardName }) })] : [];
  }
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
