import type { Did } from '@/lib/did';
import { GROUP_NAME_MAX } from '@/lib/groups/group-name';
import { receivedName } from '@/lib/received-name';
import { receivedDid, receivedId, receivedInteger, receivedText } from '@/lib/received-values';
import { frameFields, framePrefix } from './frame';

const CONTACT = framePrefix('dcard:');
const INVITE = framePrefix('ginv:');

const LINK_MOST = 2000;

export interface ContactCardPayload {
  did: Did;
  name?: string;
}

export interface InviteCardPayload {
  gid: string;
  /** The version of the invite, which increases whenever the group's link changes. */
  ver: number;
  name: string;
  /** How many members the group had when the invite card was made. */
  count: number;
  link?: string;
  /** When the invite expires, in milliseconds. Without a value it stays valid. */
  expiry?: number;
}

export function frameContactCard({ did, name }: ContactCardPayload): string {
  return CONTACT + JSON.stringify({ d: did, n: name || undefined });
}

export function parseContactCard(body: string): ContactCardPayload | null {
  const { d, n } = frameFields(CONTACT, body);
  const did = receivedDid(d);
  const told = receivedText(n) ?? '';
  // Apps put a person's username here if they know no other name. Anybody could write one, so only
  // the server tells whose username is whose.
  const name = /^\P{L}*[@＠﹫]/u.test(told) ? '' : receivedName(told);
  return did ? { did, ...(name && { name }) } : null;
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
  const [gid, link] = [receivedId(g), receivedText(l, LINK_MOST)];
  const expiry = receivedInteger(e, { least: 1 });
  if (!gid) return null;
  return {
    gid,
    ver: receivedInteger(v) ?? 0,
    name: receivedName(n, GROUP_NAME_MAX) ?? '',
    count: receivedInteger(c) ?? 0,
    ...(link && { link }),
    ...(expiry && { expiry }),
  };
}
