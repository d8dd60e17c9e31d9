import { t } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { receivedDid } from '@/lib/received-values';
import type { ConnectionQualityEvent, MediaParticipant } from '@/services/call-media/media-events';
import type * as ConferenceAuthority from './conference-authority';
import type * as ConferenceStore from './conference-store';
import type { ConferenceNotice } from './conference-store';

const NOTICE_MS = 3000;

/**
 * When the host mutes a user, the media room also turns off their camera. It may do so up to this
 * long before the meeting's channel reports the mute.
 */
const CAMERA_TAKEN_MS = 3000;

interface ConferenceParticipantsPorts {
  store: Pick<
    typeof ConferenceStore,
    'conferenceState' | 'removeMember' | 'setConferenceNotice' | 'upsertMember'
  >;
  authority: Pick<typeof ConferenceAuthority, 'conferenceAuthority'>;
  serverTimeNow(): number;
}

/**
 * Updates the members that the meeting's screen shows with what the media room knows about them:
 * microphones, cameras and connections. While `conferenceAuthority` follows the meeting's channel,
 * the channel alone decides who is a member.
 */
export function createConferenceParticipants({
  store,
  authority,
  serverTimeNow,
}: ConferenceParticipantsPorts) {
  let resolveName = (did: Did): string => did;
  let noticeTimer: ReturnType<typeof setTimeout> | undefined;
  /** When this user's camera was last turned off, in server time. */
  let cameraEndedAt = Number.NEGATIVE_INFINITY;

  const memberOf = (did: Did) =>
    store.conferenceState().members.find((member) => member.did === did);

  /** The members according to the meeting's channel. Null if it hasn't reported any. */
  const mediaMembers = () =>
    authority.conferenceAuthority()?.channel.getSnapshot()?.mediaMembers ?? null;

  function show(text: string, kind: ConferenceNotice['kind']): void {
    store.setConferenceNotice({ text, kind });
    clearTimeout(noticeTimer);
    noticeTimer = setTimeout(() => store.setConferenceNotice(null), NOTICE_MS);
  }

  const announce = (name: string, kind: ConferenceNotice['kind']): void =>
    show(kind === 'joined' ? t('{who} 已加入', { who: name }) : t('{name} 已离开', { name }), kind);

  /**
   * What this user is told when the host has muted them. That also ends their camera, which the
   * text mentions only if it was on.
   */
  function muteText(): string {
    const isFilming = store
      .conferenceState()
      .members.some(({ isSelf, videoOn }) => isSelf && videoOn);
    return isFilming || serverTimeNow() - cameraEndedAt < CAMERA_TAKEN_MS
      ? '主持人已将你静音，并关闭了你的摄像头'
      : '你已被主持人静音';
  }

  return {
    announce,
    onMutedByHost: (isMuted: boolean): void =>
      show(t(isMuted ? muteText() : '主持人已解除你的静音'), 'left'),

    setNameResolver(resolver: (did: Did) => string): void {
      resolveName = resolver;
    },

    /** Returns whether the room has somebody whom the meeting's channel hasn't named yet. */
    mergeParticipants(participants: readonly MediaParticipant[]): boolean {
      const before = store.conferenceState().members;
      const isBound = authority.conferenceAuthority() !== null;
      const admitted = new Set(mediaMembers()?.map(({ device }) => receivedDid(device?.did)));
      const merged = new Set<Did>();
      for (const { did, isLocal, audioEnabled, videoEnabled } of participants) {
        if (isBound && !admitted.has(did)) continue;
        merged.add(did);
        const known = before.find((member) => member.did === did);
        // Only this device itself says whether the user is heard. Their list of members has one entry
        // for each person, which a server could otherwise change by naming another device of theirs.
        if (!isLocal && known?.isSelf) continue;
        if (isLocal && known?.videoOn && !videoEnabled) cameraEndedAt = serverTimeNow();
        const ownName = isLocal ? before.find(({ isSelf }) => isSelf)?.name : undefined;
        const name = ownName ?? resolveName(did);
        store.upsertMember({
          ...{ did, name },
          isSelf: isLocal,
          micOn: audioEnabled,
          // While a member is reconnecting, the room reports no video, but it will return. So the
          // old value is kept.
          videoOn: !isLocal && known?.reconnecting ? known.videoOn : videoEnabled,
          speaking: memberOf(did)?.speaking ?? false,
        });
        if (!isBound && !known && !isLocal) announce(name, 'joined');
      }
      if (isBound) return participants.some(({ did }) => !admitted.has(did));
      for (const { did, name, isSelf } of before) {
        if (isSelf || merged.has(did)) continue;
        store.removeMember(did);
        announce(name, 'left');
      }
      return false;
    },

    applyQuality({ meetingId, did, quality }: ConnectionQualityEvent): void {
      const member = memberOf(did);
      if (!member || meetingId !== store.conferenceState().meetingId) return;
      const mediaLost = quality === 'lost';
      const isGone = mediaMembers()?.some(
        ({ device, connected }) => receivedDid(device?.did) === did && !connected,
      );
      store.upsertMember({
        ...member,
        weak: quality === 'poor' || mediaLost,
        mediaLost,
        // `isGone` is also true for a member who hasn't been in the media room yet, and who
        // therefore isn't reconnecting.
        reconnecting: mediaLost || (member.reconnecting && isGone === true),
        speaking: member.speaking && !mediaLost,
      });
    },

    /**
     * Stops the timer that hides a notice. Only for the end of a meeting, because the notice would
     * stay on the screen.
     */
    stopNotices: (): void => clearTimeout(noticeTimer),
  };
}
