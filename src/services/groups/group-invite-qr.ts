export interface ScannedGroupInvite {
  gid: string;
  /** Decimal digits; "0" when the link names no version. */
  ver: string;
  /** Of the members, when the code was drawn. */
  count?: number;
}

// kelbo://group/<group id>?count=<members>#<version>
const FORM = /^(?:kelbo|pralwen):\/\/group\/([0-9a-fA-F]{32})(?:\?count=(\d+))?(?:#(\d+))?$/;

const isCount = (count: number): boolean => Number.isSafeInteger(count) && count > 0;

/** The QR code of an invite also tells how many belong to the group. */
export const groupInviteQrValue = (link: string, count: number): string =>
  isCount(count) ? link.replace('#', `?count=${count}#`) : link;

/** Null for any other text. */
export function parseGroupInvite(text: string | null | undefined): ScannedGroupInvite | null {
  const [, gid, members, ver = '0'] = FORM.exec((text ?? '').trim()) ?? [];
  if (!gid) return null;
  const count = Number(members);
  return { gid: gid.toLowerCase(), ver, ...(isCount(count) && { count }) };
}
