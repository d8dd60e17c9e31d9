import { settingsFor } from '../localnet/settings.ts';

/** Settings with addresses where nothing listens. */
export const nowhere = settingsFor('http://127.0.0.1:9', '/ip4/127.0.0.1/tcp/9/ws/p2p/nobody');
