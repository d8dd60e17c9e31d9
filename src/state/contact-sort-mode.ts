import { useSyncExternalStore } from 'react';
import { createStoredChoice } from './stored-choice';

export type ContactSortMode = 'lastSeen' | 'name';

/** The labels are source texts, which the screen translates. */
export const CONTACT_SORT_MODES: readonly { mode: ContactSortMode; label: string }[] = [
  { mode: 'lastSeen', label: '最后上线时间' },
  { mode: 'name', label: '按昵称' },
];

export const {
  get: contactSortMode,
  subscribe: subscribeContactSortMode,
  hydrate: hydrateContactSortMode,
  set: setContactSortMode,
  reset: __resetContactSortMode,
} = createStoredChoice(
  'ui.contact_sort.v1',
  CONTACT_SORT_MODES.map(({ mode }) => mode),
  'lastSeen',
);

export const useContactSortMode = () =>
  useSyncExternalStore(subscribeContactSortMode, contactSortMode);
