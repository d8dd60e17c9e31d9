import { markColdStart } from '@/diagnostics/cold-start';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { noteNetStep, resetNetPhase } from '@/services/relay/lifecycle/net-phase';

export interface AccountRuntimePorts {
  loadDeviceSession(): Promise<DeviceSession | null>;
  /** Finds the address of the identity's server and remembers it. Empty if there is none. */
  resolveStoreForDid(did: Did): Promise<string>;
  /**
   * Loads the list of blocked people, then calls `onFresh`. Tries until that succeeds, and rejects
   * only if the identity is no longer signed in.
   */
  waitForFreshBlocks(did: Did, onFresh: () => void): Promise<Did[]>;
  /**
   * Loads the rules for who may write to the identity. Fails only if loading the list of blocked
   * people fails.
   */
  loadWhoMayWrite(did: Did, blocked: Promise<unknown>): Promise<void>;
  /** Holds back received messages until `ready` resolves and the app knows who may write. */
  setBlockListGate(did: Did, ready: Promise<unknown>): void;
  /** Starts messaging for the signed-in identity, and ends that of the previous one. */
  switchMessaging(): Promise<void>;
  stopMessaging(): Promise<void>;
  syncOffline(): Promise<number>;
  markSyncedOnce(): void;
  restoreSocialFromStore(
    did: Did,
    options: { isCurrentAccount(): Promise<boolean>; blockedSnapshot: Promise<Did[]> },
  ): Promise<void>;
  hydrateNotifyPrefs(did: Did): Promise<void>;
}

export function createAccountRuntime(ports: AccountRuntimePorts) {
  /**
   * Whether this device has keys for the identity, and starting its services hasn't been cancelled.
   */
  async function isCurrent(did: Did, signal: AbortSignal): Promise<boolean> {
    if (signal.aborted) return false;
    const session = await ports.loadDeviceSession();
    return !signal.aborted && session !== null && didHex(session.did) === didHex(did);
  }

  async function start(did: Did, signal: AbortSignal): Promise<void> {
    if (!(await isCurrent(did, signal))) return;
    const unlessOver = (note: () => void) => () => {
      if (!signal.aborted) note();
    };
    markColdStart('auth');
    resetNetPhase();
    ports
      .resolveStoreForDid(did)
      .then((address) => unlessOver(() => noteNetStep('store', address ? 'ok' : 'fail'))())
      .catch(logFailure('[net] 冷启动定位我的 store 失败:'));

    const blockedSnapshot = ports.waitForFreshBlocks(
      did,
      unlessOver(() => noteNetStep('blocks', 'ok')),
    );
    const whoMayWrite = Promise.all([blockedSnapshot, ports.loadWhoMayWrite(did, blockedSnapshot)]);
    // `whoMayWrite` fails when the identity is no longer signed in. If nothing waits for it at that
    // moment, the failure would be reported as an unhandled error.
    whoMayWrite.catch(() => {});
    ports.setBlockListGate(did, whoMayWrite);
    switchTo(signal).catch((error) => {
      logFailure('[relay-service] 账号启动/切换失败:')(error);
      // Without this the chat list would keep waiting for a sync that has failed.
      unlessOver(ports.markSyncedOnce)();
    });
    ports
      .restoreSocialFromStore(did, {
        isCurrentAccount: () => isCurrent(did, signal),
        blockedSnapshot,
      })
      .then(unlessOver(() => markColdStart('social')))
      .catch(logFailure('[social] 冷启动恢复联系人/群失败:'));
    ports.hydrateNotifyPrefs(did).catch(logFailure('[notify-prefs] 启动同步失败(用本机快照):'));
  }

  async function switchTo(signal: AbortSignal): Promise<void> {
    await ports.switchMessaging();
    if (!signal.aborted) await ports.syncOffline();
  }

  return {
    /**
     * Starts messaging for an identity, and loads its contacts, groups and notification settings.
     * An empty `did` stops messaging instead. The returned function cancels an unfinished start,
     * but doesn't stop messaging.
     */
    startAccountRuntime(did: Did): () => void {
      const life = new AbortController();
      if (did) start(did, life.signal).catch(logFailure('[auth] 核对当前设备会话失败:'));
      else ports.stopMessaging().catch(logFailure('[relay-service] 停止失败:'));
      return () => life.abort();
    },
  };
}
