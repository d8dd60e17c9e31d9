import { serverTimeNow } from '@/core/server-clock';
import { pushLog } from '@/diagnostics/push-diag-log';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { appState } from '@/platform/app-state';
import type { attention } from '@/platform/attention';
import type { Returned } from './watch-return';

/** After this time in the background, the system may have cut the connections. */
const AWAY_MS = 20_000;
/**
 * How often to check for conversations that were read on other devices. They send no notice of
 * that, and a browser's page may stay open all day.
 */
const READ_ELSEWHERE_MS = 60_000;

interface MobileRuntimePorts {
  /** Empty if no identity is signed in. */
  signedInDid(): Did;
  subscribeAuth(listener: () => void): () => void;
  /** Increases each time the keys of this device are saved. */
  deviceSessionEpoch(): number;
  subscribeDeviceSessionEpoch(listener: () => void): () => void;
  startAccountRuntime(did: Did): () => void;
  /** Prepares calls, meetings and pushes for this identity. Null if none is signed in. */
  bindAccount(did: Did | null): void;
  /**
   * Prepares calls and pushes for this device again. Called when its keys were saved while the same
   * identity stays signed in, because its device id may have changed.
   */
  rebindDevice(did: Did): void;
  appState: typeof appState;
  attention: Pick<typeof attention, 'isHere' | 'onReturn'>;

  watchReturn(callback: (returned: Returned) => void): () => void;

  presence: { start(): void; stop(): void };
  /** The time at which messaging was started. Null if it isn't running. */
  messagingStartedAt(): number | null;
  /** True also for a call that is still ringing. Meetings don't count. */
  isInCall(): boolean;
  reconnect(): Promise<void>;
  syncOffline(): Promise<unknown>;
  refreshRealtimeIfLost(reason: Returned): Promise<void>;
  /** False only for phones in the background without a call, because pushes wake them. */
  isRealtimeNeeded(): boolean;
  /** Marks the conversation on the screen as read. */
  onAppForeground(): void;
  /** Sends the messages that could not be sent before. */
  flushOutbox(): Promise<void>;
  refreshWalletCreationChain(): Promise<unknown>;
  hydrateMyProfileFromServer(did: Did): Promise<unknown>;
  refreshContactsFromStore(did: Did): Promise<unknown>;
  /** Loads which conversations other devices have read, pinned and muted. */
  refreshAccountConvPrefs(did: Did): Promise<unknown>;
  /** Loads who may contact the identity and what it is notified of. */
  refreshAccountPrefs(did: Did): Promise<unknown>;
  hasUnread(): boolean;
}

/** Reacts when the user signs in or out, and when the app comes to the front or leaves it. */
export function createMobileRuntime(ports: MobileRuntimePorts) {
  const { signedInDid, appState, presence } = ports;
  /** Whether the network changed in the background, so that the connection must be renewed. */
  let hasMoved = false;

  function followIdentity(): () => void {
    let running = '';
    let bound: Did | undefined;
    let end = () => {};
    const update = () => {
      const did = signedInDid();
      const next = `${did}|${ports.deviceSessionEpoch()}`;
      showPresence();
      if (next === running) return;
      running = next;
      end();
      end = ports.startAccountRuntime(did);
      if (did !== bound) ports.bindAccount(did || null);
      else if (did) ports.rebindDevice(did);
      bound = did;
    };
    const ends = [ports.subscribeAuth(update), ports.subscribeDeviceSessionEpoch(update)];
    update();
    return () => {
      for (const stop of [...ends, end, presence.stop]) stop();
    };
  }

  function showPresence(): void {
    if (signedInDid() && appState.current === 'active') presence.start();
    else presence.stop();
  }

  function followAppState(): () => void {
    let leftAt = 0;
    let wasHidden = appState.current === 'background';
    return appState.subscribe((state) => {
      const awayMs = state === 'active' && leftAt ? serverTimeNow() - leftAt : 0;
      pushLog('call', 'info', 'app state', { ctx: { state, bgMs: awayMs } });
      showPresence();
      // Keeps the time when the app first stopped being active: an iPhone is "inactive" for a
      // moment before it is in the background, and again on its return.
      leftAt = state === 'active' ? 0 : leftAt || serverTimeNow();
      wasHidden ||= state === 'background';
      if (state !== 'active') return;
      // If only a system dialog covered the app, it kept running and needs no refresh.
      if (wasHidden) comeBack(awayMs);
      wasHidden = false;
    });
  }

  /**
   * Marks the open conversation as read when the user returns. It does so a moment later, because
   * the app lock may cover the conversation first, and then nobody has read it.
   */
  const followReader = (): (() => void) =>
    ports.attention.onReturn(() => setTimeout(ports.onAppForeground));

  function comeBack(awayMs: number): void {
    ports.refreshWalletCreationChain().catch(logFailure('[wallet-identity] refresh failed:'));
    catchUp(awayMs).catch(logFailure('[relay-service] 回前台重连失败:'));

    const did = signedInDid();
    if (!did) return;
    ports
      .hydrateMyProfileFromServer(did)
      .catch(logFailure('[my-profile] 回前台同步失败(用本机那份):'));
    refreshContacts(did);
    refreshPrefs(did);
    ports.refreshAccountPrefs(did).catch(logFailure('[account-prefs] not refreshed in front:'));
  }

  /** Loads the contacts again, and sends the changes that were made offline. */
  const refreshContacts = (did: Did): void =>
    void ports
      .refreshContactsFromStore(did)
      .catch(logFailure('[contacts] 同步联系人/屏蔽名单失败(保留本机缓存):'));

  const refreshPrefs = (did: Did): void =>
    void ports
      .refreshAccountConvPrefs(did)
      .catch(logFailure('[conv-prefs] not refreshed in front:'));

  /**
   * Looks regularly for conversations that were read on another device. Otherwise a computer would
   * keep showing them as unread. A hidden page looks too, because it shows notifications.
   */
  function followOtherDevices(): () => void {
    const look = () => {
      const did = signedInDid();
      if (did && ports.isRealtimeNeeded() && ports.hasUnread()) refreshPrefs(did);
    };
    const timer = setInterval(look, READ_ELSEWHERE_MS);
    return () => clearInterval(timer);
  }

  async function catchUp(awayMs: number): Promise<void> {
    const reason = hasMoved ? 'network' : 'foreground';
    hasMoved = false;
    if (awayMs > AWAY_MS) {
      await ports.reconnect();
      // If the user is looking at the app, this marks the open conversation as read again, which
      // sends the read receipts that couldn't be sent while messaging was disconnected.
      if (ports.attention.isHere()) ports.onAppForeground();
      await ports.syncOffline();
    } else {
      await Promise.all([ports.syncOffline(), ports.refreshRealtimeIfLost(reason)]);
    }
  }

  /**
   * Refreshes everything, as when the user returns to the app. Only does so if messaging was
   * already started, for example by a push, and no call is running.
   */
  function goOn(startedAt: number | null): void {
    if (startedAt !== null && !ports.isInCall()) comeBack(serverTimeNow() - startedAt);
  }

  function goOnSending(returned: Returned): void {
    ports.flushOutbox().catch(logFailure('[outbox] 重试失败:'));
    if (returned !== 'network') return;
    const did = signedInDid();
    if (did) refreshContacts(did);
    hasMoved = !ports.isRealtimeNeeded();
    // The network has changed in the background. There pushes wake the phone, so the app reconnects
    // only when the user returns.
    if (hasMoved) return;
    ports.refreshRealtimeIfLost(returned).catch(logFailure('[relay-service] 网络恢复后重连失败:'));
  }

  return {
    /**
     * Call this once the last signed-in identity is known. After the returned function is called,
     * the app no longer reacts when the user signs in or out or returns to the app, or when the
     * network changes. Messaging and calls continue.
     */
    startMobileRuntime(): () => void {
      goOn(ports.messagingStartedAt());
      const ends = [
        followIdentity(),
        followAppState(),
        followReader(),
        followOtherDevices(),
        ports.watchReturn(goOnSending),
      ];
      return () => {
        for (const end of ends) end();
      };
    },
  };
}
