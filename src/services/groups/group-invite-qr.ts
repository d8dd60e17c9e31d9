export interface ScannedGroupInvite {
  gid: string;
  /**
   * The invite's version in decimal digits, "0" if the link has none. Each new link of the group
   * has a higher version.
   */
  ver: string;
  /** How many members the group had when the code was drawn. */
  count?: number;
}

// kelbo://group/<group id>?count=<members>#<version of the invite>
const FORM = /^(?:kelbo|pralwen):\/\/group\/([0-9a-fA-F]{32})(?:\?count=(\d+))?(?:#(\d+))?$/;

const isCount = (count: number): boolean => Number.isSafeInteger(count) && count > 0;

/** The text of an invite's QR code: the link and the number of members. */
export const groupInviteQrValue = (link: string, count: number): string =>
  isCount(count) ? link.replace('#', `?count=${count}#`) : link;

/** Null if the text is no group invite. */
export function parseGroupInvite(text: string | null | undefined): ScannedGroupInvite | null {
  const [, gid, members, ver = '0'] = FORM.exec((text ?? '').trim()) ?? [];
  if (!gid) return null;
  const count = Number(members);
  return { gid: gid.toLowerCase(), ver, ...(isCount(count) && { count }) };
}
