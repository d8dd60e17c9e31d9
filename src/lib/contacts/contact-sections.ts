import { type DidHex, didHex } from '@/lib/did';
import { sortByLastSeen } from '@/lib/last-seen-order';
import { groupByInitial, type InitialSection } from '@/lib/name-initial';
import { personName } from '@/lib/person-name';
import { sectionSlotLengths } from '@/lib/section-layout';
import type { Contact } from '@/services/contacts/contact-types';
import type { PeerPresence } from '@/services/store/peer-presence';
import type { ContactSortMode } from '@/state/contact-sort-mode';

// The screen uses these heights for its rows. So it can jump to a letter without measuring them.
export const CONTACT_ROW_H = 80;
export const CONTACT_GAP = 4;
export const SECTION_GAP = 20;
const LETTER_LINE_H = 15.6 + 8 + 1 + 4;

export type ContactSection = InitialSection<Contact>;

/** Finds contacts by any of their names as shown, or by a part of the DID. */
export function filterContacts(contacts: readonly Contact[], query: string): readonly Contact[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return contacts;
  return contacts.filter(({ remark, nickname, username, did }) =>
    [remark, nickname, personName({ username }, ''), didHex(did)].some((text) =>
      text?.toLowerCase().includes(wanted),
    ),
  );
}

interface SectionOptions {
  mode: ContactSortMode;
  nameOf: (contact: Contact) => string;
  presence: ReadonlyMap<DidHex, PeerPresence>;
  /**
   * The time of the last message with each contact. It orders those who were online at about the
   * same time.
   */
  lastTs: ReadonlyMap<DidHex, number>;
}

/**
 * In the mode "name", there is a section for each letter. Otherwise all contacts are in one
 * section, beginning with those who were online last.
 */
export function contactSections(
  contacts: readonly Contact[],
  { mode, nameOf, presence, lastTs }: SectionOptions,
): ContactSection[] {
  if (mode === 'name') return groupByInitial(contacts, nameOf);
  if (contacts.length === 0) return [];
  const data = sortByLastSeen(contacts, (contact) => {
    const key = didHex(contact.did);
    return { key, name: nameOf(contact), presence: presence.get(key), lastTs: lastTs.get(key) };
  });
  return [{ title: '', data }];
}

export const contactSlotLengths = (
  sections: readonly ContactSection[],
  mode: ContactSortMode,
): number[] =>
  sectionSlotLengths({
    counts: sections.map(({ data }) => data.length),
    rowH: CONTACT_ROW_H,
    sepH: mode === 'name' ? CONTACT_GAP : 0,
    headerH(section) {
      if (!sections[section]?.title) return 0;
      return section === 0 ? LETTER_LINE_H : SECTION_GAP + LETTER_LINE_H;
    },
  });

interface ListPosition {
  /** How far the list is scrolled. `maxY` is the largest possible value. */
  y: number;
  maxY: number;
  /** The scroll position at which each section begins. */
  starts: readonly number[];
  /** The section whose letter the user has pressed, until the user drags the list. */
  pending: number | null;
}

/** The section whose letter is highlighted. */
export function trackedSection({ y, maxY, starts, pending }: ListPosition): number {
  const wanted = pending === null ? undefined : starts[pending];
  if (pending !== null && wanted !== undefined) {
    // A section near the end can't be scrolled to the top. If the user has jumped to one, its
    // letter is highlighted all the same.
    const reachable = Math.min(wanted, Math.max(0, maxY));
    if (Math.abs(y - reachable) <= 1) return pending;
  }
  if (maxY > 1 && y >= maxY - 1) return starts.length - 1;
  return Math.max(
    0,
    starts.findLastIndex((start) => start <= y + 1),
  );
}
