import { logFailure } from '@/lib/errors';
import { NOBODY } from '@/lib/received-values';
import type { callEventIngress } from '@/services/call/signals/call-event-ingress';
import type * as CallRefs from '@/services/call/signals/call-ref-links';
import type * as MeetingAnswers from '@/services/call/signals/meeting-answers';
import type { SignalingClient } from '@/services/call/signals/signaling-client';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { SideWires } from '@/services/relay/outbound/side-wires';

interface CallAccountPorts {
  callEvents: Pick<typeof callEventIngress, 'activateAccount' | 'deactivate'>;
  callRefs: Pick<typeof CallRefs, 'bindCallRefLinkAccount'>;
  meetingAnswers: Pick<
    typeof MeetingAnswers,
    | 'bindMeetingAnswers'
    | 'restoreMeetingAnswers'
    | 'bindMeetingAnswerSender'
    | 'learnMeetingServers'
  >;
  signaling: Pick<SignalingClient, 'reset'>;
  answerConference: SideWires['answerConference'];
  askForMeetingAnswers: SideWires['askForMeetingAnswers'];
  kv: Parameters<typeof MeetingAnswers.restoreMeetingAnswers>[0];
}

export type CallAccount = ReturnType<typeof createCallAccount>;

/**
 * Tells the modules for calls and meetings which identity is signed in, so that they use its data.
 */
export function createCallAccount(ports: CallAccountPorts) {
  const { callEvents, callRefs, meetingAnswers } = ports;

  return {
    /**
     * Tells the modules for calls which identity's stored data they should use. During a sign-in,
     * this may not be the identity for which messaging runs.
     */
    follow(own: DeviceSession | null): void {
      callRefs.bindCallRefLinkAccount(own?.did ?? null);
      meetingAnswers.bindMeetingAnswers(own?.did ?? NOBODY, own?.deviceId ?? '');
    },

    async start(own: DeviceSession): Promise<void> {
      await callEvents.activateAccount(own.did);
      ports.signaling.reset();
      meetingAnswers.bindMeetingAnswers(own.did, own.deviceId);
      await meetingAnswers.restoreMeetingAnswers(ports.kv, own.signedInAt);
      meetingAnswers.bindMeetingAnswerSender(ports.answerConference, ports.askForMeetingAnswers);
    },

    /**
     * After a new sign-in, asks the user's other devices which servers run their meetings. It asks
     * as soon as the relay is connected, so that no call has to wait for the answers.
     */
    noteConnected(): void {
      meetingAnswers
        .learnMeetingServers()
        .catch(logFailure('[relay-service] own devices not asked for their meetings:'));
    },

    stop: (): void => callEvents.deactivate(),
  };
}
