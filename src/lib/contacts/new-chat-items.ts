import { bodyOf, type Did, didHex, typedDid } from '@/lib/did';
import type { Contact } from '@/services/contacts/contact-types';
import type { NameCard } from '@/services/name/name-gateway';
import { filterContacts } from './contact-sections';

/** How many characters the user must type before people are searched for on the server. */
export const IDENTITY_SEARCH_MIN = 5;

export type NewChatAction = 'group' | 'private' | 'contact';

export type NewChatItem =
  | { kind: 'action'; id: string; action: NewChatAction }
  | { kind: 'divider' | 'hint' | 'loading'; id: string }
  | { kind: 'startdid'; id: string; did: Did }
  | { kind: 'header'; id: string; title: string }
  | { kind: 'contact'; id: string; contact: Contact }
  | { kind: 'global'; id: string; card: NameCard };

interface Search {
  query: string;
  contacts: readonly Contact[];
  /** The people whom the server found for the query. */
  hits: readonly NameCard[];
  isSearching: boolean;
}

/** The rows of the page for a new chat, from top to bottom. */
export function newChatItems({ query, contacts, hits, isSearching }: Search): NewChatItem[] {
  const filter = query.trim().toLowerCase();
  if (!filter) return [...ACTIONS, { kind: 'divider', id: 'div' }, ...contacts.map(contactItem)];

  const did = typedDid(query);
  const isNew = did && !contacts.some((contact) => bodyOf(contact.did) === didHex(did));
  const local = filterContacts(contacts, query);
  return [
    ...(isNew ? [{ kind: 'startdid', id: 'startdid', did } as const] : []),
    ...under('h-local', '联系人', local.map(contactItem)),
    ...globalItems(),
  ];

  function globalItems(): NewChatItem[] {
    if (filter.length < IDENTITY_SEARCH_MIN) return [{ kind: 'hint', id: 'h-min' }];
    if (isSearching) return under('h-global', GLOBAL, [{ kind: 'loading', id: 'loading' }]);
    const listed = new Set(local.map((contact) => bodyOf(contact.did)));
    return under(
      'h-global',
      GLOBAL,
      hits.filter((card) => !listed.has(bodyOf(card.did))).map(globalItem),
    );
  }
}

const GLOBAL = '全局搜索';

const ACTIONS: NewChatItem[] = (['group', 'private', 'contact'] as const).map((action) => ({
  kind: 'action',
  id: `a-${action}`,
  action,
}));

const contactItem = (contact: Contact): NewChatItem => ({
  kind: 'contact',
  id: `c-${bodyOf(contact.did)}`,
  contact,
});

const globalItem = (card: NameCard): NewChatItem => ({
  kind: 'global',
  id: `g-${bodyOf(card.did)}`,
  card,
});

/** Puts a title above the items. If there are no items, the title is left out. */
const under = (id: string, title: string, items: NewChatItem[]): NewChatItem[] =>
  items.length > 0 ? [{ kind: 'header', id, title }, ...items] : [];
