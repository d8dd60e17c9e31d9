import { nowMonotonic } from '@/lib/monotonic-clock';
import { liveKitClient } from '@/services/call-media/media-client';
import { relayService } from '@/services/relay/relay-service';
import { createConferenceRuntimes } from './create-conference-runtime';

export const {
  conferenceRuntime,
  buildConferenceRuntime,
  detachConferenceRuntime,
  discardConferenceRuntime,
  installMeetingListener,
  uninstallMeetingListener,
} = createConferenceRuntimes({ relay: relayService, media: liveKitClient, nowMonotonic });
