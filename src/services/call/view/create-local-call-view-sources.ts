import type { Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import type { CallViewSources } from './local-call-view';

type Subscribe = (listener: () => void) => () => void;

interface ConferenceSnapshot extends Omit<CallViewSources['conference'], 'selfDid'> {
  members: readonly { did: Did; isSelf: boolean }[];
}

interface CallViewSourcesPorts {
  currentCallState(): CallViewSources['call'];
  subscribeCallState: Subscribe;
  conferenceState(): ConferenceSnapshot;
  subscribeConference: Subscribe;
  pendingInvite(): {
    invite: Omit<NonNullable<CallViewSources['invite']>, 'autoJoin' | 'inviterDid'>;
    inviterDid: Did;
    autoJoin: boolean;
  } | null;
  subscribePendingInvite: Subscribe;
  snapshotCallRefLinks(): ReadonlyMap<string, string>;
  subscribeCallRefLinks: Subscribe;
}

/** Reads all stores that know about calls, and reports their changes. */
export function createLocalCallViewSources(ports: CallViewSourcesPorts) {
  return {
    readViewSources(): CallViewSources {
      const call = ports.currentCallState();
      const { meetingId, hostDid, members, seededFromInvite, conn } = ports.conferenceState();
      const selfDid = members.find(({ isSelf }) => isSelf)?.did ?? NOBODY;
      const pending = ports.pendingInvite();
      const links = ports.snapshotCallRefLinks();
      return {
        call,
        conference: { meetingId, hostDid, selfDid, seededFromInvite, conn },
        invite: pending && {
          ...pending.invite,
          ...{ autoJoin: pending.autoJoin, inviterDid: pending.inviterDid },
        },
        links: (ref) => links.get(ref) ?? null,
      };
    },

    subscribeViewSources(listener: () => void): () => void {
      const ends = [
        ports.subscribeCallState(listener),
        ports.subscribeConference(listener),
        ports.subscribePendingInvite(listener),
        ports.subscribeCallRefLinks(listener),
      ];
      return () => {
        for (const end of ends) end();
      };
    },
  };
}
