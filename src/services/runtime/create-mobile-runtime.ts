import { serverTimeNow } from '@/core/server-time';
import { pushLog } from '@/diagnostics/push-diag-log';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { appState } from '@/platform/app-state';
import type { attention } from '@/platform/attention';
import type { Returned } from './watch-return';

/** After so long the system may have cut the connections. */
const AWAY_MS = 20_000;
/** Pins and read marks of other devices send no notice, and a browser may stay in front all day. */
const READ_ELSEWHERE_MS = 60_000;

interface MobileRuntimePorts {
  /** Empty when signed out. */
  signedInDid(): Did;
  subscribeAuth(listener: () => void): () => void;
  /** Rises whenever the keys of this device were saved. */
  deviceSessionEpoch(): number;
  subscribeDeviceSessionEpoch(listener: () => void): () => void;
  startAccountRuntime(did: Did): () => void;
  /** Makes calls and meetings ring for that identity, or for nobody. */
  bindAccount(did: Did | null): void;
  /** Its keys were saved, perhaps because this phone is another device of the identity now. */
  rebindDevice(did: Did): void;
  appState: typeof appState;
  attention: Pick<typeof attention, 'isHere' | 'onReturn'>;

  watchReturn(callback: (returned: Returned) => void): () => void;

  presence: { start(): void; stop(): void };
  /** Null when messaging doesn't run. */
  messagingStartedAt(): number | null;
  /** A 1:1 call, also one that only rings. */
  isInCall(): boolean;
  reconnect(): Promise<void>;
  syncOffline(): Promise<unknown>;
  refreshRealtimeIfLost(reason: Returned): Promise<void>;
  /** In the background, phones are woken by pushes, but not in a call, and browsers never. */
  isRealtimeNeeded(): boolean;
  /** Reads the conversation on the screen. */
  onAppForeground(): void;
  /** Sends what couldn't go out. */
  flushOutbox(): Promise<void>;
  refreshWalletCreationChain(): Promise<unknown>;
  hydrateMyProfileFromServer(did: Did): Promise<unknown>;
  refreshContactsFromStore(did: Did): Promise<unknown>;
  /** What other devices have read, pinned and muted. */
  refreshAccountConvPrefs(did: Did): Promise<unknown>;
  /** Who may reach the identity, and of what it wants to be notified. */
  refreshAccountPrefs(did: Did): Promise<unknown>;
  hasUnread(): boolean;
}

/** Follows who is signed in, and whether the app is in front. */
export function createMobileRuntime(ports: MobileRuntimePorts) {
  const { signedInDid, appState, presence } = ports;
  /** The phone has another network, and the relay of the old one wasn't looked after yet. */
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
      // An iPhone goes through "inactive" on its way out and back.
      leftAt = state === 'active' ? 0 : leftAt || serverTimeNow();
      wasHidden ||= state === 'background';
      if (state !== 'active') return;
      // Below a dialog or the notifications of the system it went on.
      if (wasHidden) comeBack(awayMs);
      wasHidden = false;
    });
  }

  /** Whoever has to unlock first reads nothing yet: by then the conversation has left the screen. */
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

  /** Also sends what was changed offline. */
  const refreshContacts = (did: Did): void =>
    void ports
      .refreshContactsFromStore(did)
      .catch(logFailure('[contacts] 同步联系人/屏蔽名单失败(保留本机缓存):'));

  const refreshPrefs = (did: Did): void =>
    void ports
      .refreshAccountConvPrefs(did)
      .catch(logFailure('[conv-prefs] not refreshed in front:'));

  /** Else the count of what was read on the phone would stay on the computer's screen. */
  function followOtherDevices(): () => void {
    const look = () => {
      const did = signedInDid();
      if (did && appState.current === 'active' && ports.hasUnread()) refreshPrefs(did);
    };
    const timer = setInterval(look, READ_ELSEWHERE_MS);
    return () => clearInterval(timer);
  }

  async function catchUp(awayMs: number): Promise<void> {
    const reason = hasMoved ? 'network' : 'foreground';
    hasMoved = false;
    if (awayMs > AWAY_MS) {
      await ports.reconnect();
      // Meanwhile nobody could tell the authors of what is read on the screen.
      if (ports.attention.isHere()) ports.onAppForeground();
      await ports.syncOffline();
    } else {
      await Promise.all([ports.syncOffline(), ports.refreshRealtimeIfLost(reason)]);
    }
  }

  /** A push or an earlier screen may have started messaging long ago: no "active" tells of the return. */
  function goOn(startedAt: number | null): void {
    if (startedAt !== null && !ports.isInCall()) comeBack(serverTimeNow() - startedAt);
  }

  function goOnSending(returned: Returned): void {
    ports.flushOutbox().catch(logFailure('[outbox] 重试失败:'));
    if (returned !== 'network') return;
    const did = signedInDid();
    if (did) refreshContacts(did);
    hasMoved = !ports.isRealtimeNeeded();
    // The relay's next regular look can be 20 s away. `comeBack` sees to the rest.
    if (hasMoved) return;
    ports.refreshRealtimeIfLost(returned).catch(logFailure('[relay-service] 网络恢复后重连失败:'));
  }

  return {
    /** To be called once it is known who was signed in last time. What it returns ends everything. */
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
