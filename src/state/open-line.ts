import { useSyncExternalStore } from 'react';
import { RELAYS, WAKU_CLUSTER_ID, WAKU_SHARD } from '@/core/build-config';
import { loadWakuNative } from '@/platform/waku-native';
import { createOpenLine } from '@/services/relay/open-line';

const line = createOpenLine({
  loadNode: loadWakuNative,
  relays: () => RELAYS.flatMap(({ wakuMultiaddrs }) => wakuMultiaddrs),
  clusterId: () => WAKU_CLUSTER_ID,
  shard: () => WAKU_SHARD,
});

export const { run: runOpenLine, say: sayOnOpenLine } = line;

export const useOpenLine = () => useSyncExternalStore(line.subscribe, line.get);
