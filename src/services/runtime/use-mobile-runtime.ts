import { useEffect } from 'react';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { pause } from '@/lib/wait';
import { appState } from '@/platform/app-state';
import { attention } from '@/platform/attention';
import { watchNetwork } from '@/platform/network';
import { hasPushService } from '@/platform/push/firebase-messaging';
import { wakuTransport } from '@/platform/waku';
import { bindCallAccount, currentCallState } from '@/services/call/device-store/call-store';
import { conferenceState } from '@/services/conference/conference-store';
import { bindConferenceAccount } from '@/services/conference/invites/pending-conference-invites';
import { loadWhoMayWrite, refreshContactsFromStore } from '@/services/contacts/contacts-sync';
import * as devices from '@/services/e2ee/device-session';
import { startErrorUpload } from '@/services/errlog/error-upload';
import {
  restoreSocialFromStore,
  syncGroupsFromIndex,
} from '@/services/groups/restore/social-restore';
import { presence } from '@/services/presence/presence';
import { noteNetStep } from '@/services/relay/lifecycle/net-phase';
import { lookIntoStores } from '@/services/relay/lifecycle/store-looks';
import { messageRuntime } from '@/services/relay/message-runtime';
import { relayService } from '@/services/relay/relay-service';
import { newTopic } from '@/services/relay/topics';
import { resolveStoreForDid } from '@/services/store/store-route';
import * as chats from '@/state/chats';
import { waitForFreshBlocks } from '@/state/contacts';
import { identityContext } from '@/state/identity-context';
import { hydrateMyProfileFromServer } from '@/state/my-profile';
import { refreshAccountPrefs } from '@/state/refresh-account-prefs';
import { createAccountRuntime } from './account-runtime';
import { createMobileRuntime } from './create-mobile-runtime';
import { startNetDiag } from './network-diagnostics';
import { syncNewest } from './newest-chats';
import { watchReturn } from './watch-return';

const MEETINGS_RETRY_MS = 5000;

const { syncOffline, stopMessaging, refreshRealtimeIfLost, markSyncedOnce } = messageRuntime;

const { startAccountRuntime } = createAccountRuntime({
  ...{
    resolveStoreForDid,
    waitForFreshBlocks,
    loadWhoMayWrite,
    restoreSocialFromStore,
    syncOffline,
    stopMessaging,
    markSyncedOnce,
  },
  loadDeviceSession: devices.loadDeviceSession,
  setBlockListGate: relayService.setBlockListGate,
  async switchMessaging() {
    await startPushes().catch(logFailure('[push] 通知装配失败(不影响聊天):'));
    await messageRuntime.onMessageAccountChanged(wakuTransport);
  },
  hydrateNotifyPrefs: async (did) => (await import('@/state/notify-prefs')).hydrateNotifyPrefs(did),
});

const bindCalls = (did: Did | null): void =>
  void bindCallAccount(did).catch(logFailure('[call] 通话运行时装配失败(不影响聊天):'));

/**
 * Prepares meetings for the signed-in user, again and again until it succeeds. Otherwise no invites
 * to meetings would arrive until a restart.
 */
async function bindMeetings(did: Did | null): Promise<void> {
  try {
    return await bindConferenceAccount(did);
  } catch (error) {
    logFailure('[conference] not ready for invites, trying again:')(error);
  }
  // Waits while the user is in a meeting, because `bindConferenceAccount` would end it.
  do await pause(MEETINGS_RETRY_MS);
  while (conferenceState().meetingId);
  if (identityContext.auth().did === did) await bindMeetings(did);
}

function bindAccount(did: Did | null): void {
  bindCalls(did);
  void bindMeetings(did);
  bindPushes(did).catch(logFailure('[push] token 登记装配失败(收不到推送,不影响聊天):'));
}

/** Makes the app show notifications for pushes and new messages. */
const startPushes = async () => (await import('@/services/push/push-background')).startPushes();

async function bindPushes(did: Did | null): Promise<void> {
  if (!hasPushService) return;
  await (await import('@/services/push/registration/push-account')).bindPushes(did);
}

/** Registers this phone for the identity's pushes again, because its device id may have changed. */
async function rebindPushes(did: Did): Promise<void> {
  if (!hasPushService) return;
  await (await import('@/services/push/registration/push-lifecycle')).bindPushAccount(did);
}

const hearsItself = (): Promise<boolean> => wakuTransport.hearsItself(newTopic());

const runtime = createMobileRuntime({
  bindAccount,
  rebindDevice(did) {
    bindCalls(did);
    rebindPushes(did).catch(logFailure('[push] token 重登记失败(收不到推送,不影响聊天):'));
  },
  ...{ appState, attention, watchReturn, presence, startAccountRuntime },
  ...{ syncOffline, refreshRealtimeIfLost, hydrateMyProfileFromServer, refreshContactsFromStore },
  signedInDid: () => identityContext.auth().did,
  subscribeAuth: identityContext.subscribeAuth,
  deviceSessionEpoch: devices.deviceSessionEpoch,
  subscribeDeviceSessionEpoch: devices.subscribeDeviceSessionEpoch,
  messagingStartedAt: relayService.startedAt,
  isRealtimeNeeded: relayService.isRealtimeNeeded,
  isInCall: () => currentCallState().phase !== 'idle',
  reconnect: () => messageRuntime.reconnect(wakuTransport),
  onAppForeground: chats.onAppForeground,
  flushOutbox: chats.flushOutbox,
  refreshAccountConvPrefs: chats.refreshAccountConvPrefs,
  refreshAccountPrefs,
  hasUnread: () => chats.totalUnread() > 0,
  refreshWalletCreationChain: chats.refreshWalletCreationChain,
});

/**
 * Starts messaging, calls and pushes for the signed-in identity, and again after each change of
 * identity. Call this once the last signed-in identity has been read.
 */
export function startMobileRuntime(): () => void {
  chats.setForegroundChecker(attention.isHere);
  relayService.setMyGroupsSyncHandler(syncGroupsFromIndex);
  startNetDiag();
  startErrorUpload();
  const ends = [
    runtime.startMobileRuntime(),
    ...(hasPushService ? [] : [lookIntoStores({ appState, hearsItself, syncNewest, syncOffline })]),
    watchNetwork(({ isConnected }) => noteNetStep('phone', isConnected === false ? 'fail' : 'ok')),
  ];
  return () => {
    for (const end of ends) end();
  };
}

export function useMobileRuntime(isHydrated: boolean): void {
  useEffect(() => (isHydrated ? startMobileRuntime() : undefined), [isHydrated]);
}
