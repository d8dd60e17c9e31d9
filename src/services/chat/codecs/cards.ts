import { asText, frameFields, framePrefix, isFilledText } from './frame';

const CONTACT = framePrefix('dcard:');
const INVITE = framePrefix('ginv:');

export interface ContactCardPayload {
  did: string;
  name?: string;
}

export interface InviteCardPayload {
  gid: string;
  /** Version of the invite: it counts up whenever the group's link changes. */
  ver: number;
  name: string;
  /** Members when the card was made. */
  count: number;
  link?: string;
  /** In milliseconds. Without it the invite stays valid. */
  expiry?: number;
}

export function frameContactCard({ did, name }: ContactCardPayload): string {
  return CONTACT + JSON.stringify({ d: did, n: name || undefined });
}

export function parseContactCard(body: string): ContactCardPayload | null {
  const { d, n } = frameFields(CONTACT, body);
  if (!isFilledText(d)) return null;
  return { did: d, ...(isFilledText(n) && { name: n }) };
}

export function frameInviteCard({
  gid,
  ver,
  name,
  count,
  link,
  expiry,
}: InviteCardPayload): string {
  return (
    INVITE +
    JSON.stringify({
      g: gid,
      v: ver,
      n: name,
      c: count,
      l: link || undefined,
      e: expiry || undefined,
    })
  );
}

export function parseInviteCard(body: string): InviteCardPayload | null {
  const { g, v, n, c, l, e } = frameFields(INVITE, body);
  if (!isFilledText(g)) return null;
  return {
    gid: g,
    ver: toNumber(v),
    name: asText(n),
    count: toNumber(c),
    ...(isFilledText(l) && { link: l }),
    ...(typeof e === 'number' && e > 0 && Number.isFinite(e) && { expiry: e }),
  };
}

/** An object from a stranger may refuse the conversion with an error, so only texts are converted. */
function toNumber(value: unknown): number {
  const number = typeof value === 'string' ? Number(value) : value;
  return Number.isFinite(number) ? (number as number) : 0;
}
