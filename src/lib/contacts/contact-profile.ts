import { type Did, shortDid } from '@/lib/did';
import { personName } from '@/lib/person-name';
import type { Contact, PeerCard } from '@/services/contacts/contact-types';

export type ContactRelation = 'contact' | 'blocked' | 'stranger';

/** Combines what the user has stored about a contact with what the person's own card says. */
export function contactProfile(did: Did, contact: Contact | undefined, card: PeerCard) {
  const remark = contact?.remark;
  const nickname = contact?.nickname || card.nickname;
  const username = contact?.username || card.username;
  const handle = username ? `@${username}` : '';
  const title = personName({ remark, nickname, username }, shortDid(did));
  return {
    relation: relationTo(contact),
    ...{ remark, nickname, handle, title },
    /** Shown below the title, because two people can have the same title. */
    subtitle: handle && handle !== title ? handle : shortDid(did),
    avatarRef: contact?.avatarRef || card.avatarRef,
  };
}

export type ContactProfile = ReturnType<typeof contactProfile>;

function relationTo(contact: Contact | undefined): ContactRelation {
  if (!contact) return 'stranger';
  return contact.state === 'blocked' ? 'blocked' : 'contact';
}
