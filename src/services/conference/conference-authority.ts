import type { Did } from '@/lib/did';
import { receivedDid } from '@/lib/received-values';
import { isTerminalSnapshot } from '@/services/meeting/meeting-frames';
import {
  EndReason,
  type MediaMember,
  MeetingState,
  PeerEventKind,
  type ServerFrame,
  type Snapshot,
} from '@/services/wire/gen/signal-v1-meeting';
import type { ConferenceNotice } from './conference-store';
import * as conferenceStore from './conference-store';
import type { GroupMeetingSession } from './sessions/group-meeting-session';

const INTERRUPTED = '通话已中断';

/** Texts that tell the user why a meeting has ended. None is shown if the host left on purpose. */
const END_TEXTS: { [Reason in EndReason]?: string } = {
  [EndReason.END_REASON_HOST_DISCONNECTED]: '主持人已离线，会议已结束',
  [EndReason.END_REASON_FAILED]: INTERRUPTED,
};

type Session = Pick<GroupMeetingSession, 'channel' | 'self' | 'ownMember'>;

interface Binding {
  session: Session;
  resolveName(did: Did): string;
  announce?(name: string, kind: ConferenceNotice['kind']): void;
  /** Called when the host mutes this user or lets them speak again. */
  onMutedByHost?(isMuted: boolean): void;
}

interface ConferenceAuthorityPorts {
  store: Pick<
    typeof conferenceStore,
    'conferenceState' | 'endConference' | 'removeMember' | 'setMutedByHost' | 'upsertMember'
  >;
}

/**
 * Copies into the store what the meeting's channel reports. The server decides who is a member, who
 * may speak and when the meeting ends. The media room adds the rest, such as whose microphone is
 * on.
 */
export function createConferenceAuthority({ store }: ConferenceAuthorityPorts) {
  let current: Session | null = null;
  /** Members who have been in the room. The others are on their way in, not reconnecting. */
  const arrived = new Set<Did>();

  function tellMembers({ mediaMembers }: Snapshot, binding: Binding): void {
    const present = new Set<Did | undefined>(
      mediaMembers.map(({ device }) => receivedDid(device?.did)),
    );
    for (const { did, name, isSelf } of store.conferenceState().members) {
      if (present.has(did)) continue;
      store.removeMember(did);
      arrived.delete(did);
      if (!isSelf) binding.announce?.(name, 'left');
    }
    for (const member of mediaMembers) {
      const did = receivedDid(member.device?.did);
      if (did) tellMember(did, member, binding);
    }
  }

  function tellMember(
    did: Did,
    { connected, publishAllowed }: MediaMember,
    binding: Binding,
  ): void {
    const { session, resolveName, announce, onMutedByHost } = binding;
    const mutedByHost = !publishAllowed;
    const known = store.conferenceState().members.find((member) => member.did === did);
    const isSelf = did === session.self.did;
    if (!known && !isSelf) announce?.(resolveName(did), 'joined');
    const isLinked = connected && !known?.mediaLost;
    if (connected) arrived.add(did);
    store.upsertMember({
      did,
      name: known?.name ?? resolveName(did),
      isSelf,
      micOn: known?.micOn ?? false,
      videoOn: known?.videoOn ?? false,
      reconnecting: !isLinked && arrived.has(did),
      speaking: isLinked && (known?.speaking ?? false),
    });
    if (isSelf && known && known.mutedByHost !== mutedByHost) onMutedByHost?.(mutedByHost);
    store.setMutedByHost(did, mutedByHost);
  }

  return {
    conferenceAuthority: (): Session | null => current,

    /**
     * Keeps the conference store up to date with the meeting until the returned function is called.
     */
    bindConferenceAuthority(binding: Binding): () => void {
      const { session, resolveName } = binding;
      const { channel, self } = session;
      const meetingId = channel.getSnapshot()?.meetingId;
      const isCurrent = () => store.conferenceState().meetingId === meetingId;
      current = session;
      arrived.clear();

      function applySnapshot(told = binding, isBack = false): void {
        if (!isCurrent()) return;
        const snapshot = channel.getSnapshot();
        if (!snapshot || channel.getStatus() === 'closed' || isTerminalSnapshot(snapshot)) {
          store.endConference(snapshot && END_TEXTS[snapshot.endReason], 'sidecar-ended');
        } else if (!session.ownMember()) {
          // The server may have removed this device during an interruption. The user is told so,
          // because they didn't leave the meeting themselves.
          store.endConference(isBack ? INTERRUPTED : undefined, 'sidecar-membership-ended');
        } else {
          tellMembers(snapshot, told);
        }
      }

      function onFrame({ peer, joinAck, state }: ServerFrame): void {
        const isKicked = peer?.kind === PeerEventKind.PEER_EVENT_KIND_KICKED;
        if (isKicked && peer.device?.did === self.did && isCurrent()) {
          store.endConference('你已被主持人移出会议', 'sidecar-kicked');
        } else if (joinAck || state) applySnapshot(binding, joinAck !== undefined);
      }

      function onClosed(): void {
        if (!isCurrent()) return;
        if (channel.getSnapshot()?.state === MeetingState.MEETING_STATE_ENDED) {
          applySnapshot();
        } else store.endConference(INTERRUPTED, 'sidecar-closed');
      }

      const stops = [
        channel.subscribe(onFrame),
        channel.subscribeStatus((status) => {
          if (status === 'closed') onClosed();
        }),
      ];
      // Members who were there before the user aren't announced as new, so `announce` is left out.
      applySnapshot({ session, resolveName });
      return () => {
        for (const stop of stops) stop();
        if (current === session) current = null;
      };
    },
  };
}

export const { conferenceAuthority, bindConferenceAuthority } = createConferenceAuthority({
  store: conferenceStore,
});
