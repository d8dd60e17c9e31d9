import { type Did, didHex } from '@/lib/did';

interface Authorship {
  editorDid?: Did;
  editorDeviceHex?: string;
  authorDid?: Did;
  authorDeviceHex?: string;
  /**
   * Whether the message is in a private group. Its author is then checked by signing key, because
   * messages there name no DID.
   */
  privacy?: boolean;
}

/**
 * Whether the sender of an edit has also written the message, because only the author may edit it.
 */
export function editorMatchesAuthor(of: Authorship): boolean {
  if (of.privacy) return areSame(of.editorDeviceHex, of.authorDeviceHex);
  return areSame(of.editorDid && didHex(of.editorDid), of.authorDid && didHex(of.authorDid));
}

const areSame = (a: string | undefined, b: string | undefined): boolean =>
  Boolean(a && b) && a?.toLowerCase() === b?.toLowerCase();

interface ClockedEdit {
  hlc: { l: number; c: number };
  ts: number;
}

const compareEdits = (a: ClockedEdit, b: ClockedEdit): number =>
  a.hlc.l - b.hlc.l || a.hlc.c - b.hlc.c || a.ts - b.ts;

/** Sorts the oldest edit first. */
export const sortEdits = <Edit extends ClockedEdit>(edits: readonly Edit[]): Edit[] =>
  [...edits].sort(compareEdits);

/** The newest edit. Of several with the same clock and time, the first counts. */
export const latestEdit = <Edit extends ClockedEdit>(edits: readonly Edit[]): Edit | null =>
  edits.reduce<Edit | null>(
    (latest, edit) => (latest && compareEdits(edit, latest) <= 0 ? latest : edit),
    null,
  );
