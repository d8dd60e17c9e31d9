import { logFailure } from '@/lib/errors';
import { NOBODY } from '@/lib/received-values';
import { callEventIngress } from '@/services/call/signals/call-event-ingress';
import { bindCallRefLinkAccount } from '@/services/call/signals/call-ref-links';
import * as meetingAnswers from '@/services/call/signals/meeting-answers';
import type { SignalingClient } from '@/services/call/signals/signaling-client';
import type { DeviceSession } from '@/services/e2ee/device-record';
import type { SideWires } from '@/services/relay/outbound/side-wires';
import { kvGet, kvSet } from '@/state/persist';

interface CallAccountPorts extends Pick<SideWires, 'answerConference' | 'askForMeetingAnswers'> {
  signaling: Pick<SignalingClient, 'reset'>;
}

export type CallAccount = ReturnType<typeof createCallAccount>;

/**
 * Tells the modules for calls and meetings which identity is signed in, so that they use its data.
 */
export function createCallAccount(ports: CallAccountPorts) {
  return {
    /**
     * Tells the modules for calls which identity's stored data they should use. During a sign-in,
     * this may not be the identity for which messaging runs.
     */
    follow(own: DeviceSession | null): void {
      bindCallRefLinkAccount(own?.did ?? null);
      meetingAnswers.bindMeetingAnswers(own?.did ?? NOBODY, own?.deviceId ?? '');
    },

    async start(own: DeviceSession): Promise<void> {
      await callEventIngress.activateAccount(own.did);
      ports.signaling.reset();
      meetingAnswers.bindMeetingAnswers(own.did, own.deviceId);
      await meetingAnswers.restoreMeetingAnswers({ get: kvGet, set: kvSet }, own.signedInAt);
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

    stop: (): void => callEventIngress.deactivate(),
  };
}
