import { hexToBytes } from '@noble/hashes/utils.js';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { CallSignalEvent } from '@/services/call/runtime/ringing-invite';
import type { SignalingClient } from '@/services/call/signals/signaling-client';
import type { liveKitClient } from '@/services/call-media/media-client';
import { createMediaCrypto, MMS_ROTATION_ENABLED } from '@/services/call-media/media-crypto';
import type { CallSignalBody } from '@/services/relay/call-signal';
import type { CallEventHandler } from '@/services/relay/dispatch/call-signal-intake';
import type { SfuEndpoint } from '@/services/sfu/sfu-connect';
import type { ConferenceState } from './conference-store';
import { createMmsDistributor, type MmsDistributor } from './keys/mms-distributor';
import type { GroupMeetingSession } from './sessions/group-meeting-session';

/** Whether an invitation names the meeting's group ("group") or not ("direct"). */
export type InviteChannel = 'group' | 'direct';

export type MeetingAdmission = Omit<CallSignalBody, 'ts' | 'hostDid'> & { hostDid: Uint8Array };

/** Everything that this device holds while it is in a group meeting. */
export interface ConferenceRuntime {
  session: GroupMeetingSession;
  distributor: MmsDistributor;
  /** Stops the sound at once, then tells the server that this device leaves. */
  leave(): Promise<void>;
  /**
   * What a device needs to enter the meeting. Null until this device has set its copy of the
   * meeting's secret.
   */
  admission(): MeetingAdmission | null;
  /** Invites one person to the meeting. Returns false if the invitation wasn't sent. */
  inviteDirect(did: Did, channel: InviteChannel): Promise<boolean>;
}

export interface ConferenceRuntimeInput {
  meetingIdStr: string;
  meetingId: Uint8Array;
  /** The host as this user's own start of the meeting or their encrypted invite names them. */
  hostDid: Did;
  originGroupId?: string;
  sfu: SfuEndpoint;
  session: GroupMeetingSession;
  mediaType: ConferenceState['mediaType'];
  /** Whether the user still wants the meeting. If missing, they do. */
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
 * Holds the runtime of this device's group meeting, that is, its connection and its keys, and
 * receives invitations to such meetings:
 *
 *   start or join ── build ──► current ── detach ──► being left ── dispose ──► disposed
 *                                 └────── discard ─────────────────────────────────┘
 *
 * After `detach`, the connection stays open to tell the server that this device leaves. `discard`
 * closes it at once, because starting or joining has failed. The server notices that by itself.
 */
export function createConferenceRuntimes({ relay, media, nowMonotonic }: ConferenceRuntimePorts) {
  let current: ConferenceRuntime | null = null;

  function build(input: ConferenceRuntimeInput): ConferenceRuntime {
    const { meetingIdStr, meetingId, originGroupId, session, sfu, mediaType } = input;
    const { channel } = session;

    // `createMmsDistributor` requires functions that send members a new secret for sound and
    // pictures. They are never called, because a meeting keeps the secret that its invitations
    // contain.
    const refuse = async (): Promise<never> => {
      throw new Error('group rekey is disabled in 0.6.0');
    };
    const distributor = createMmsDistributor({
      selfDid: session.self.did,
      meetingIdStr,
      meetingId,
      hostDid: () => input.hostDid,
      originGroupId,
      rotationEnabled: MMS_ROTATION_ENABLED,
      crypto: createMediaCrypto(),
      keyProvider: () => media.rawKeyProvider,
      direct: { sendRekey: refuse },
      broadcast: { broadcastRekey: refuse },
      signer: { signRekey: refuse, verifyRekey: async () => false },
    });

    function admission(): MeetingAdmission | null {
      const mms = distributor.currentMms();
      const snapshot = channel.getSnapshot();
      if (!mms || !snapshot) return null;
      return {
        meetingId: meetingIdStr,
        sfuWsUrl: sfu.wsUrl,
        sfuPeerId: sfu.peerId,
        ...(sfu.apiUrl && { sfuApiUrl: sfu.apiUrl }),
        instanceId: snapshot.instanceId,
        mms,
        generation: distributor.generation(),
        hostDid: hexToBytes(didHex(input.hostDid)),
      };
    }

    async function invite(did: Did, inviteChannel: InviteChannel): Promise<boolean> {
      if (!distributor.currentMms()) return false;
      relay.calls.warmInvite(did, { includeSelf: false });

      const startedAt = nowMonotonic();
      const inviteWindow = await session.invite(did);
      const openedAt = nowMonotonic();
      const meeting = admission();
      if (!meeting) throw new Error('the meeting is over');
      const groupId = inviteChannel === 'group' ? originGroupId : undefined;
      await relay.calls.groupInviteDirect(did, mediaType, { ...meeting, inviteWindow, groupId });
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
      ...{ session, distributor, admission },
      async leave() {
        media.silenceCallAudio(meetingIdStr);
        await session.leave();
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

  function dispose({ session, distributor }: ConferenceRuntime): void {
    session.runtime.dispose().catch(logFailure('[conference] dispose failed'));
    distributor.reset();
  }

  return {
    conferenceRuntime: (): ConferenceRuntime | null => current,

    /**
     * Replaces the current runtime, but doesn't dispose the old one. Returns null if the user no
     * longer wants the meeting.
     */
    buildConferenceRuntime(input: ConferenceRuntimeInput): ConferenceRuntime | null {
      if (input.isCurrent?.() === false) return null;
      current = build(input);
      return current;
    },

    /**
     * Removes the current meeting's runtime, unless `meetingId` names another meeting. The returned
     * function disposes it, and must be called after the meeting was left.
     */
    detachConferenceRuntime(meetingId?: string): () => void {
      const isOther = meetingId && current?.session.channel.getSnapshot()?.meetingId !== meetingId;
      const taken = isOther ? null : current;
      if (taken) current = null;
      return () => {
        if (taken) dispose(taken);
      };
    },

    discardConferenceRuntime(runtime: ConferenceRuntime): void {
      if (runtime === current) current = null;
      dispose(runtime);
    },

    /**
     * Passes on invitations to group meetings. Those that were sent to a whole group are ignored,
     * because only invitations to a single person may ring.
     */
    installMeetingListener(onInvite: (event: CallSignalEvent) => void): void {
      relay.setMeetingDirectHandler(async (event) => {
        const { type, signal, groupId } = event;
        if (type === 'call.group_rekey') {
          console.log('[conference] ignored obsolete Waku rekey');
          return;
        }
        const about = { meeting: signal.meetingId.slice(0, 8), rings: !groupId };
        console.log('[conference] 收到群会议邀请', about);
        if (!groupId) onInvite(event);
      });
    },

    uninstallMeetingListener: (): void => relay.setMeetingDirectHandler(null),
  };
}
