import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, type Did, type DidHex } from '@/lib/did';
import { oncePer } from '@/lib/once-per';
import { sentTime } from '@/services/chat/display-time';
import { canSpeak } from '@/services/groups/device-store/group-mute-rules';
import type { GroupsStore } from '@/services/groups/device-store/groups-store';
import type { GroupMember } from '@/services/groups/requests/group-types';
import type { Message } from '@/services/wire/relay-codec';

type Member = Pick<GroupMember, 'memberRef' | 'role' | 'status' | 'muteUntil'>;

/** The members by the hex digits of their DID. Built only once for each list of members. */
const byBody = oncePer(
  (members: readonly Member[]): ReadonlyMap<DidHex, Member> =>
    new Map(members.map((member) => [bodyOf(member.memberRef), member])),
);

export const memberIn = (members: readonly Member[], did: Did | DidHex): Member | undefined =>
  byBody(members).get(bodyOf(did));

/** Whether a message was written after this user joined the group, as far as this phone knows. */
export const isSinceJoining = (
  groupStore: Pick<GroupsStore, 'getMyGroup'>,
  groupId: string,
  message: Message,
): boolean => sentTime(message) > (groupStore.getMyGroup(groupId)?.joinedAt ?? 0);

/** Whether the member is muted, alone or with the whole group, as far as this phone knows. */
export const isMutedIn = (
  groupStore: Pick<GroupsStore, 'getMuteAllUntil'>,
  groupId: string,
  { role, muteUntil }: Pick<GroupMember, 'role' | 'muteUntil'>,
  now = serverTimeNow(),
): boolean =>
  !canSpeak({
    isOwner: role === 'owner',
    muteAllUntil: groupStore.getMuteAllUntil(groupId),
    myMuteUntil: muteUntil,
    now,
  });
