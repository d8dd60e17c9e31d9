import { serverTimeNow } from '@/core/server-clock';
import { loadDeviceSession } from '@/services/e2ee/device-session';
import { postProto } from '@/services/store/post-proto';
import { putPresence } from '@/services/store/presence-calls';
import { getRelayRestUrls } from '@/services/store/relay-directory';
import { createPresenceManager } from './presence-manager';
import { createRelayPresence } from './relay-presence';

const { sendHeartbeat } = createRelayPresence({ getRelayRestUrls, postProto, serverTimeNow });

/** Shows this device as online while the app is in front. */
export const presence = createPresenceManager({ loadDeviceSession, sendHeartbeat, putPresence });
