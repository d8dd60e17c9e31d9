import { hexToBytes } from '@noble/hashes/utils.js';
import { canonicalDid, type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { SignalingClient } from '@/services/call/signals/signaling-client';
import type { liveKitClient } from '@/services/call-media/media-client';
import { createMediaCrypto, type MediaCrypto } from '@/services/call-media/media-crypto';
import {
  CALL_GROUP_MSG_TYPE,
  encodeCallSignal,
  MEETING_CTRL_KIND,
} from '@/services/relay/call-signal';
import type { CallEventHandler } from '@/services/relay/dispatch/call-signal-intake';
import type { SfuEndpoint } from '@/services/sfu/sfu-connect';
import type { ConferenceState } from './conference-store';
import { handleInboundMeetingMessage, type OnGroupInvite } from './invites/conference-inbound';
import { createGroupInviteRegistry, type GroupInviteRegistry } from './invites/group-invites';
import { createMmsDistributor, type MmsDistributor } from './keys/mms-distributor';
import type { GroupMeetingSession } from './sessions/group-meeting-session';

const HOST_DID_BYTES = 16;

/** As a member of the meeting's group, or anybody else. */
export type InviteChannel = 'group' | 'direct';

/** What this device needs while it is in a group meeting. */
export interface ConferenceRuntime {
  session: GroupMeetingSession;
  crypto: MediaCrypto;
  distributor: MmsDistributor;
  /** Of all meetings, not only of this one. */
  invites: GroupInviteRegistry;
  signaling: {
    /** Only LEAVE: the host's controls go over the meeting's own channel. */
    send(kind: number): Promise<boolean>;
    leave(): void;
  };
  /** False if the invitation wasn't sent. */
  inviteDirect(did: Did, channel: InviteChannel): Promise<boolean>;
}

export interface ConferenceRuntimeInput {
  meetingIdStr: string;
  meetingId: Uint8Array;
  /** Holds until the meeting's channel names the host. */
  hostDid: Did;
  originGroupId?: string;
  crypto?: MediaCrypto;
  sfu: SfuEndpoint;
  session: GroupMeetingSession;
  mediaType: ConferenceState['mediaType'];
  /** Whether the caller still wants it; always, if left out. */
  isCurrent?(): boolean;
}

interface ConferenceRuntimePorts {
  relay: {
    calls: Pick<SignalingClient, 'warmInvite' | 'groupInviteDirect'>;
    setMeetingDirectHandler(handler: CallEventHandler | null): void;
  };
  media: Pick<typeof liveKitClient, 'rawKeyProvider' | 'silenceCallAudio'>;
  nowMonotonic(): number;
}

/**
 * Holds what belongs to the group meeting of this device, and hears the invitations to others:
 *
 *   start or join ── build ──► current ── detach ──► (the meeting is being left) ── finaliser ──► disposed
 *                                 └────── discard, teardown ─────────────────────────────────────────┘
 */
export function createConferenceRuntimes({ relay, media, nowMonotonic }: ConferenceRuntimePorts) {
  const invites = createGroupInviteRegistry();
  let current: ConferenceRuntime | null = null;

  function build(input: ConferenceRuntimeInput): ConferenceRuntime {
    const { meetingIdStr, meetingId, originGroupId, session, sfu, mediaType } = input;
    const { channel } = session;
    const crypto = input.crypto ?? createMediaCrypto();

    // Everybody keeps the keys of the start, so nothing is ever sent or accepted.
    const refuse = async (): Promise<never> => {
      throw new Error('group rekey is disabled in 0.6.0');
    };
    const distributor = createMmsDistributor({
      selfDid: session.self.did,
      meetingIdStr,
      meetingId,
      hostDid: () => channel.getSnapshot()?.ownerDid ?? input.hostDid,
      originGroupId,
      rotationEnabled: false,
      crypto,
      keyProvider: () => media.rawKeyProvider,
      direct: { sendRekey: refuse },
      broadcast: { broadcastRekey: refuse },
      signer: { signRekey: refuse, verifyRekey: async () => false },
    });

    async function invite(did: Did, inviteChannel: InviteChannel): Promise<boolean> {
      const mms = distributor.currentMms();
      if (!mms) return false;
      relay.calls.warmInvite(did, { includeSelf: false });

      const startedAt = nowMonotonic();
      const inviteWindow = await session.invite(canonicalDid(did));
      const openedAt = nowMonotonic();
      const snapshot = channel.getSnapshot();
      if (!snapshot) throw new Error('the meeting is over');
      await relay.calls.groupInviteDirect(did, mediaType, {
        meetingId: meetingIdStr,
        sfuWsUrl: sfu.wsUrl,
        sfuPeerId: sfu.peerId,
        sfuApiUrl: sfu.apiUrl,
        instanceId: snapshot.instanceId,
        inviteWindow,
        mms,
        generation: distributor.generation(),
        hostDid: hexToBytes(didHex(canonicalDid(snapshot.ownerDid))),
        groupId: inviteChannel === 'group' ? originGroupId : undefined,
      });
      const sentAt = nowMonotonic();
      console.log('[conference] invite timing', {
        meeting: meetingIdStr.slice(0, 8),
        startInviteMs: Math.round(openedAt - startedAt),
        sendMs: Math.round(sentAt - openedAt),
        totalMs: Math.round(sentAt - startedAt),
      });
      return true;
    }

    return {
      ...{ session, crypto, distributor, invites },
      signaling: {
        async send(kind) {
          if (kind !== MEETING_CTRL_KIND.LEAVE) {
            throw new Error('legacy meeting control is disabled');
          }
          media.silenceCallAudio(meetingIdStr);
          await session.leave();
          return true;
        },
        leave(): void {
          session.runtime.dispose().catch(logFailure('[conference] dispose failed'));
        },
      },
      async inviteDirect(did, inviteChannel) {
        try {
          return await invite(did, inviteChannel);
        } catch (error) {
          logFailure('[conference] invitation failed')(error);
          return false;
        }
      },
    };
  }

  function dispose({ signaling, distributor }: ConferenceRuntime): void {
    signaling.leave();
    distributor.reset();
  }

  function takeCurrent(): ConferenceRuntime | null {
    const taken = current;
    current = null;
    return taken;
  }

  return {
    conferenceRuntime: (): ConferenceRuntime | null => current,
    conferenceInvites: (): GroupInviteRegistry => invites,

    /** Takes the place of the current one, which whoever built it disposes. */
    buildConferenceRuntime(input: ConferenceRuntimeInput): ConferenceRuntime | null {
      if (input.isCurrent?.() === false) return null;
      current = build(input);
      return current;
    },

    /**
     * Makes room for the next meeting. The finaliser disposes what was taken out, once the meeting has
     * been left. A meeting id that isn't the current one's takes out nothing.
     */
    detachConferenceRuntime(meetingId?: string): () => void {
      const isOther = meetingId && current?.session.channel.getSnapshot()?.meetingId !== meetingId;
      const taken = isOther ? null : takeCurrent();
      return () => {
        if (taken) dispose(taken);
      };
    },

    teardownConferenceRuntime(): void {
      const taken = takeCurrent();
      if (taken) dispose(taken);
    },

    discardConferenceRuntime(runtime: ConferenceRuntime): void {
      if (runtime === current) current = null;
      dispose(runtime);
    },

    /** Invitations to a whole group are remembered, but nobody is called for them. */
    installMeetingListener(onInvite: OnGroupInvite): void {
      relay.setMeetingDirectHandler(async ({ type, mediaType, signal, peerDid, groupId }) => {
        if (type === 'call.group_rekey') {
          console.log('[conference] ignored obsolete Waku rekey');
          return;
        }
        // A failure would hold back the history of the whole group.
        if (signal.hostDid && signal.hostDid.length !== HOST_DID_BYTES) {
          console.warn('[conference] malformed invitation dropped', { from: peerDid.slice(0, 16) });
          return;
        }
        const { GROUP_INVITE_AUDIO, GROUP_INVITE_VIDEO } = CALL_GROUP_MSG_TYPE;
        await handleInboundMeetingMessage(
          {
            messageType: mediaType === 'video' ? GROUP_INVITE_VIDEO : GROUP_INVITE_AUDIO,
            raw: encodeCallSignal(signal),
            verifiedSender: peerDid,
            groupId: groupId ?? '',
            ts: signal.ts,
          },
          { invites, distributor: null, onInvite: groupId ? undefined : onInvite },
        );
      });
    },

    uninstallMeetingListener: (): void => relay.setMeetingDirectHandler(null),
  };
}
