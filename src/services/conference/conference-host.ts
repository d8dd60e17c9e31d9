import { conferenceRuntime } from './conference-runtime';
import { conferenceState } from './conference-store';
import { createConferenceHost } from './create-conference-host';

export const { releaseConferenceHost, buildConferenceHost, hostToggleMute, hostRemove } =
  createConferenceHost({ conferenceRuntime, conferenceState });
