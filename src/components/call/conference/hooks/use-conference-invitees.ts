import { useContactPresence } from '@/components/contacts/use-contact-presence';
import { usePersonNameResolver } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { type Did, didHex } from '@/lib/did';
import { useConference } from '@/services/conference/conference-store';
import { peerPresenceLabel } from '@/services/store/peer-presence';
import { useContacts } from '@/state/contacts';
import { useGroupMembers } from '@/state/groups';

export interface Invitee {
  did: Did;
  name: string;
  /** When the person was last online, already translated. */
  sub?: string;
}

/**
 * People who can be invited: members of the meeting's group, and contacts. Those already in the
 * meeting are left out.
 */
export function useConferenceInvitees(groupId: string): { group: Invitee[]; contact: Invitee[] } {
  const t = useT();
  const nameOf = usePersonNameResolver();
  const present = new Set(useConference().members.map(({ did }) => did));
  const contacts = useContacts().filter(({ did }) => !present.has(did));
  const presence = useContactPresence(contacts.map(({ did }) => did));

  const members = useGroupMembers(groupId).filter(
    ({ status, memberRef }) => status === 'active' && !present.has(memberRef),
  );

  return {
    group: members.map(({ memberRef: did }) => ({ did, name: nameOf(did) })),
    contact: contacts.map(({ did }) => {
      const seen = presence.get(didHex(did));
      return {
        did,
        name: nameOf(did),
        sub: seen && t(peerPresenceLabel(seen.coarse, seen.visible)),
      };
    }),
  };
}
