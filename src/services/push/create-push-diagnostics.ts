import { serverTimeNow } from '@/core/server-clock';
import { readColdStart } from '@/diagnostics/cold-start';
import { readDiagLog } from '@/diagnostics/push-diag-log';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { checkNotificationPermission } from '@/platform/push/notification-permission';
import type * as Accounts from '@/state/accounts';
import type { loadCachedNotifyPrefs } from '@/state/notify-prefs';
import { kvGet, kvKeysWithPrefix } from '@/state/persist';
import { fcmChannel } from './fcm-channel';
import { notifLedger } from './notif-ledger';
import { pushPresenter } from './notify/presenter';
import { selectPushChannel } from './push-channels';
import { notificationLabel } from './push-labels';
import type { PushReport } from './push-report';
import { BIND_STATE_PREFIX, type PushBindState } from './registration/create-privacy-push-bind';
import { DEVICE_TAG_PREFIX } from './registration/device-tag';
import { bindPushAccount } from './registration/push-lifecycle';
import { tokenRegistry } from './registration/token-registry';

const SHORT = 8;
const TEST_CALL_ID = 'debug-test-call';

interface PushDiagnosticsPorts {
  accounts: Pick<typeof Accounts, 'currentIdentity' | 'listAccounts'>;
  loadCachedNotifyPrefs: typeof loadCachedNotifyPrefs;
}

/** Reports the state of pushes on this device, and offers actions that may repair it. */
export function createPushDiagnostics({ accounts, loadCachedNotifyPrefs }: PushDiagnosticsPorts) {
  async function probeChannel(): Promise<{ id: string; token: string | null } | null> {
    const channel = await selectPushChannel();
    const registered = await channel?.register().catch(unreadable);
    return channel && { id: channel.id, token: registered?.primary ?? null };
  }

  async function reportAccount({ did }: { did: Did }): Promise<PushReport['accounts'][number]> {
    const prefs = await loadCachedNotifyPrefs(did).catch(unreadable);
    // Only the current identity is registered for pushes.
    const isCurrent = did === accounts.currentIdentity();
    return {
      didShort: bodyOf(did).slice(0, SHORT),
      state: (await tokenRegistry.readPushTokenState(did).catch(unreadable)) ?? null,
      previewLevel: prefs?.version ? prefs.preview : 'sender(默认)',
      isPending: isCurrent && (await tokenRegistry.hasPendingRegistration().catch(() => false)),
    };
  }

  async function reportGroup(key: string): Promise<PushReport['privateGroups'][number]> {
    const address = key.slice(DEVICE_TAG_PREFIX.length);
    const stored = await kvGet(BIND_STATE_PREFIX + address).catch(unreadable);
    const bind = (stored as PushBindState | null | undefined) ?? null;
    return {
      groupShort: address.slice(0, SHORT),
      tagShort: (bind?.devTag ?? '').slice(0, SHORT),
      bind,
    };
  }

  return {
    /** Never fails. Values that can't be read are missing in the report. */
    async collectDiagnostics(): Promise<PushReport> {
      const [permission, channel, log, ledger, groupKeys] = await Promise.all([
        checkNotificationPermission().catch(() => '查询失败'),
        probeChannel().catch(unreadable),
        readDiagLog().catch(unreadable),
        notifLedger.readLedger().catch(unreadable),
        kvKeysWithPrefix(DEVICE_TAG_PREFIX).catch(unreadable),
      ]);
      return {
        at: serverTimeNow(),
        permission,
        channelId: channel?.id ?? null,
        token: channel?.token ?? null,
        accounts: await Promise.all(accounts.listAccounts().map(reportAccount)),
        privateGroups: await Promise.all((groupKeys ?? []).map(reportGroup)),
        ledgerSize: ledger?.length ?? 0,
        coldStart: await readColdStart(),
        log: log ?? [],
      };
    },

    debugPresentTestCall(media: 'audio' | 'video'): Promise<void> {
      const label = notificationLabel({ kind: 'call', media }, 'sender');
      return pushPresenter.presentCall(TEST_CALL_ID, label, { media });
    },
    debugDismissTestCall: (): Promise<void> => pushPresenter.dismiss(TEST_CALL_ID),

    /** Returns this device's push token, or null if it can't get one. */
    debugRawPushToken: async (): Promise<string | null> =>
      (await tokenRegistry.acquireToken().catch(unreadable))?.token ?? null,

    /** Registers this device's push token again, even if the stores already know it. */
    async debugForceRegisterToken(): Promise<void> {
      for (const { did } of accounts.listAccounts()) {
        await tokenRegistry
          .clearRegisteredState(did)
          .catch(logFailure('[push] 清本地登记状态失败:'));
      }
      await tokenRegistry.registerAllAccounts();
    },

    async renewDiagnosticPushToken(): Promise<void> {
      await fcmChannel.unregister();
      await bindPushAccount(accounts.currentIdentity());
    },
  };
}

const unreadable = logFailure('[push/diag] 读取失败:');
