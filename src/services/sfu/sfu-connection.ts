/** The functions with which the app finds media servers and connects to their rooms. */

import { SFU_STATIC_CANDIDATES } from '@/core/build-config';
import { liveKitClient } from '@/services/call-media/media-client';
import { controlChannelPrewarmer } from './control-prewarm';
import { callNetworkPrewarmer } from './network-prewarm';
import { roomTokenCache } from './room-token';
import { createSelfConnect } from './self-connect';
import { createSfuConnect } from './sfu-connect';
import { sfuDirectory } from './sfu-discovery';
import { createSfuLocator } from './sfu-locator';
import { sfuSelector } from './sfu-selector';

const locator = createSfuLocator({
  directory: sfuDirectory,
  staticCandidates: () => SFU_STATIC_CANDIDATES,
  selector: sfuSelector,
  networkPrewarmer: callNetworkPrewarmer,
  controlPrewarmer: controlChannelPrewarmer,
});

export const { locateSfu, prewarmSfu, invalidateCallPrewarm } = locator;

const connect = createSfuConnect(liveKitClient);

export const {
  getConnSnapshot,
  subscribeConn,
  connectMeetingMedia,
  promoteStandbyMedia,
  disconnectFromSfu,
  disconnectFromSfuIfMeeting,
} = connect;

export const { connectToSfu } = createSelfConnect({
  room: connect.room,
  discoverCandidates: locator.discoverCandidates,
  selector: sfuSelector,
  tokens: roomTokenCache,
});
