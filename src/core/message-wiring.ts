import { flushDiagLog, pushLog } from '@/diagnostics/push-diag-log';
import { logFailure } from '@/lib/errors';
import { boostPeerDb } from '@/state/db/db-boost';
import { kvGet, kvKeysWithPrefix, kvRemove, kvRemoveMany, kvSet } from '@/state/persist-kv';
import { messageSecrets } from '@/state/persist-secrets';
import { configureMessageDeps } from './message-deps';

// Gives the message services access to the phone's storage, and to other services, whose code is
// loaded only when it is used.
configureMessageDeps({
  kv: {
    get: kvGet,
    set: kvSet,
    remove: kvRemove,
    keysWithPrefix: kvKeysWithPrefix,
    removeMany: kvRemoveMany,
  },
  secure: messageSecrets,
  relays: {
    restUrls: async () => (await import('@/services/store/relay-directory')).getRelayRestUrls(),
  },
  deviceSession: {
    loadDeviceSession: async () => (await deviceSession()).loadDeviceSession(),
    subscribeDeviceSessionSaved(listener) {
      let end: (() => void) | undefined;
      let ended = false;
      deviceSession()
        .then((module) => {
          if (!ended) end = module.subscribeDeviceSessionSaved(listener);
        })
        .catch(logFailure('[app-core] 设备会话模块加载失败:'));
      return () => {
        ended = true;
        end?.();
      };
    },
  },
  pendingInbound: {
    open: async (did) =>
      (await import('@/services/relay/inbound/journal/open-journal')).openJournal(did),
  },
  boostPeer: boostPeerDb,
  diag: pushLog,
  diagFlush: flushDiagLog,
  keyDiagnostic(event, keys) {
    import('@/services/e2ee/key-diagnostics')
      .then((module) => module.keyDiagnostic(event, keys))
      .catch(logFailure('[app-core] 公钥诊断失败:'));
  },
});

const deviceSession = () => import('@/services/e2ee/device-session');
