import { serverTimeNow } from '@/core/server-clock';
import * as permissions from '@/services/call-media/call-permissions';
import { deviceDoor } from '@/services/call-media/device-door';
import { liveKitClient, requestConferenceSpeaker } from '@/services/call-media/media-client';
import * as sfu from '@/services/sfu/sfu-connection';
import * as audioRoute from './audio-route';
import * as authority from './conference-authority';
import * as host from './conference-host';
import * as runtimes from './conference-runtime';
import * as store from './conference-store';
import { createConferenceMedia } from './create-conference-media';

export const {
  connectConference,
  disconnectEndedConference,
  setConferenceMedia,
  setConferenceViewMode,
  applyConferenceLocalMute,
  setConferenceSpeaker,
} = createConferenceMedia({
  ...{ store, authority, host, runtimes, sfu, audioRoute, permissions },
  media: liveKitClient,
  door: deviceDoor,
  ...{ requestConferenceSpeaker, serverTimeNow },
});
