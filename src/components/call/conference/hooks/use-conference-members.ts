import { router } from 'expo-router';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { usePersonNameResolver } from '@/hooks/use-person';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { type Did, didsIn } from '@/lib/did';
import { hostRemove, hostToggleMute } from '@/services/conference/conference-host';
import {
  applyConferenceLocalMute,
  setConferenceViewMode,
} from '@/services/conference/conference-media';
import { type ConferenceState, toggleLocalMute } from '@/services/conference/conference-store';
import type { HostResult } from '@/services/conference/create-conference-host';
import { warmPeerCards } from '@/services/contacts/peer-profiles';
import { addConversation } from '@/state/chats';

export type MemberChoice = 'message' | 'mute' | 'remove';

interface Options {
  conference: ConferenceState;
  joined: boolean;
  isHost: boolean;
  showToast: ShowToast;
}

/** What this user can do with the other members of the meeting. */
export function useConferenceMembers({ conference, joined, isHost, showToast }: Options) {
  const { members } = conference;
  const nameOf = usePersonNameResolver();
  const [stageDid, setStageDid] = useState<Did | null>(null);
  const [menuDid, setMenuDid] = useState<Did | null>(null);
  const [muteOnJoin, setMuteOnJoin] = useState(false);

  useEffect(() => setConferenceViewMode(stageDid ? 'stage' : 'list', stageDid), [stageDid]);

  const others = members.flatMap(({ did, isSelf }) => (isSelf ? [] : did));
  const people = joined ? [...new Set(others)].sort().join() : '';
  useEffect(() => {
    if (people) warmPeerCards(didsIn(people));
  }, [people]);

  async function tell(done: Promise<HostResult>): Promise<void> {
    const result = await done;
    if (!result.ok) showToast(result.message, FAILURE);
  }

  // The members to whom `muteOnJoin` was applied. That happens only once for each, because the host
  // may unmute them later.
  const silenced = useRef(new Set<Did>());
  const silence = useEffectEvent(() => {
    for (const { did, isSelf, micOn, mutedByHost } of members) {
      if (isSelf || !micOn || silenced.current.has(did)) continue;
      silenced.current.add(did);
      if (!mutedByHost) void hostToggleMute(did);
    }
  });
  const isSilencing = muteOnJoin && isHost;
  useEffect(() => {
    if (isSilencing) silence();
  }, [isSilencing, members]);

  return {
    stageDid,
    setStageDid,
    muteOnJoin,
    setMuteOnJoin,

    menuMember: members.find(({ did }) => did === menuDid),
    openMenu: setMenuDid,
    closeMenu: (): void => setMenuDid(null),

    toggleMute: (did: Did): void => void tell(hostToggleMute(did)),

    /**
     * Carries out what the user has chosen in a member's menu. The menu has closed by then, so it
     * can't tell whose it was.
     */
    choose(did: Did, choice: MemberChoice): void {
      if (!members.some((member) => member.did === did)) return;
      if (choice === 'message') {
        const id = addConversation(did, nameOf(did));
        router.push({ pathname: '/chat/[id]', params: { id } });
      } else if (choice === 'remove') {
        void tell(hostRemove(did));
      } else if (isHost) {
        void tell(hostToggleMute(did));
      } else {
        toggleLocalMute(did);
        applyConferenceLocalMute();
      }
    },
  };
}

export type ConferenceMembers = ReturnType<typeof useConferenceMembers>;
