import { loadDeviceSession } from '@/services/e2ee/device-session';
import { createMeetingRuntime } from '@/services/meeting/meeting-runtime';
import { defaultDecryptorDeps } from '@/services/relay/decryptor-deps';
import { relayService } from '@/services/relay/relay-service';
import { createConferenceSessionMaker } from './create-conference-session';

export const createConferenceSession = createConferenceSessionMaker({
  loadDeviceSession,
  defaultDecryptorDeps,
  relay: relayService,
  createMeetingRuntime,
});
