import { WAKU_CLUSTER_ID, WAKU_SHARD, WAKU_SHARDS } from '@/core/build-config';
import { coreLog } from '@/core/runtime';
import { pushCallNoise, pushLog } from '@/diagnostics/push-diag-log';
import {
  classifyLightPushFailure,
  isPermanentLightPushFailure,
} from '@/services/call/light-push-failure';
import { relaySelector } from '@/services/sfu/relay-selector';
import { getRelays } from '@/services/store/relay-directory';
import { getInstallDeviceId } from '@/state/persist';
import { createWakuTransport } from './create-waku-transport';
import { loadWakuNative } from './waku-native';
import { deriveWakuNodeKey } from './waku-node-key';

export { subscribeError } from './waku-native';

export type NativeWakuTransport = ReturnType<typeof createNativeWakuTransport>;

/** The key is the same at every start, so relays recognise the installation. */
const ownNodeKey = async () => deriveWakuNodeKey(await getInstallDeviceId());

/**
 * An empty key gives the node a random peer id. An additional node needs this, because a relay may
 * drop one of two nodes with the same key.
 */
export const newNodeKey = async () => '';

/** Creates a transport with its own Waku node, for example to pair a phone without an identity. */
export const createNativeWakuTransport = (nodeKey = ownNodeKey) =>
  createWakuTransport({
    loadNode: loadWakuNative,
    network: () => ({ clusterId: WAKU_CLUSTER_ID, shard: WAKU_SHARD, shards: WAKU_SHARDS }),
    nodeKey,
    relays: getRelays,
    relaySelector,
    refusedForGood(error) {
      const kind = classifyLightPushFailure(error);
      return isPermanentLightPushFailure(kind) ? kind : undefined;
    },
    trace: (event, fields) => coreLog().trace(event, fields),
    logCall: (message, ctx) => pushLog('call', 'info', message, { ctx }),
    logNoise: pushCallNoise,
  });

/** The signed-in identity's connection to the relays. */
export const wakuTransport = createNativeWakuTransport();
