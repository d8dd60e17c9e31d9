import { serverTimeNow } from '@/core/server-clock';
import { loadDeviceSession } from '@/services/e2ee/device-session';
import { postProto } from '@/services/store/post-proto';
import { putPresence } from '@/services/store/presence-calls';
import { getRelayRestUrls } from '@/services/store/relay-directory';
import { createPresenceManager } from './presence-manager';
import { createRelayPresence } from './relay-presence';

const { sendHeartbeat } = createRelayPresence({
  getRelayRestUrls,
  serverTimeNow,
  // With a signal, a relay that gets too many requests fails at once. Without it, that relay would
  // be asked again for seconds, though the next one may have time.
  postProto: (relay, path, body) =>
    postProto(relay, path, body, undefined, new AbortController().signal),
});

/** Shows this device as online while the app is in front. */
export const presence = createPresenceManager({ loadDeviceSession, sendHeartbeat, putPresence });
