import { bodyOf } from '@/lib/did';
import { onPageEnd } from '@/platform/page-end';
import { callForeground } from '@/services/call/ringing/call-foreground';
import { callEventIngress } from '@/services/call/signals/call-event-ingress';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import { takeServerCheck } from '@/services/call/signals/server-checks';
import * as permissions from '@/services/call-media/call-permissions';
import { createCallRecordWriter } from '@/services/call-media/call-record-writer';
import { liveKitClient } from '@/services/call-media/media-client';
import { conferenceState } from '@/services/conference/conference-store';
import { pendingInvite } from '@/services/conference/invites/pending-conference-invites';
import { loadDeviceSession } from '@/services/e2ee/device-session';
import { createMeetingChannel } from '@/services/meeting/meeting-channel';
import { createMeetingRuntime } from '@/services/meeting/meeting-runtime';
import { defaultDecryptorDeps } from '@/services/relay/decryptor-deps';
import { relayService } from '@/services/relay/relay-service';
import { callNetworkPrewarmer } from '@/services/sfu/network-prewarm';
import * as sfu from '@/services/sfu/sfu-connection';
import { appendCallRecord } from '@/state/chats';
import * as contacts from '@/state/contacts';
import { kvGet, kvSet, secureGet, secureRemove, secureSet } from '@/state/persist';
import * as privacyPrefs from '@/state/privacy-prefs';
import { createCallRuntimes } from './create-call-runtime';

/** This module imports everything that calls need, so it is loaded only after sign-in. */
export const { buildCallRuntime, isCurrentDevice, teardownCallRuntime } = createCallRuntimes({
  loadDeviceSession,
  defaultDecryptorDeps,
  relay: relayService,
  createMeetingRuntime,
  createMeetingChannel,
  media: liveKitClient,
  sfu,
  prewarmer: callNetworkPrewarmer,
  permissions,
  foreground: callForeground,
  contacts,
  privacyPrefs,
  storage: { kvGet, kvSet },
  secrets: { get: secureGet, set: secureSet, remove: secureRemove },
  ingress: callEventIngress,
  writeCallRecord: createCallRecordWriter({ appendCallRecord }),
  // Whether this device is busy with a meeting. A meeting that only rings doesn't count.
  isInMeeting() {
    const { meetingId, seededFromInvite } = conferenceState();
    return meetingId !== '' && !seededFromInvite;
  },
  knowsMeeting: (meetingId) =>
    conferenceState().meetingId === meetingId || pendingInvite()?.invite.meetingId === meetingId,
  hasAcceptedAnother: (caller) =>
    incomingCallHints.snapshot().some(({ action, callerDid }) => {
      const isAwaited = action?.kind === 'accept' && !action.redeemed;
      return isAwaited && !!callerDid && bodyOf(callerDid) !== bodyOf(caller);
    }),
  takeServerCheck,
  onPageEnd,
});
