import { readColdStart } from '@/diagnostics/cold-start';
import { readDiagLog } from '@/diagnostics/push-diag-log';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type * as Permission from '@/platform/push/notification-permission';
import type { NotifyPrefs } from '@/services/push/notify-rules';
import type { notifLedger } from './notif-ledger';
import type { PushPresenter } from './notify/create-presenter';
import type { PushChannel } from './push-channels';
import { notificationLabel } from './push-labels';
import type { PushReport } from './push-report';
import { BIND_STATE_PREFIX, type PushBindState } from './registration/create-privacy-push-bind';
import { DEVICE_TAG_PREFIX } from './registration/device-tag';
import type { tokenRegistry } from './registration/token-registry';

const SHORT = 8;
const TEST_CALL_ID = 'debug-test-call';

interface PushDiagnosticsPorts {
  checkNotificationPermission: typeof Permission.checkNotificationPermission;
  selectPushChannel(): Promise<Pick<PushChannel, 'id' | 'register'> | null>;
  ledger: Pick<typeof notifLedger, 'readLedger'>;
  presenter: Pick<PushPresenter, 'presentCall' | 'dismiss'>;
  tokens: Pick<
    typeof tokenRegistry,
    | 'acquireToken'
    | 'clearRegisteredState'
    | 'hasPendingRegistration'
    | 'readPushTokenState'
    | 'registerAllAccounts'
  >;
  deleteToken(): Promise<void>;
  bindPushAccount(did: Did | null): Promise<void>;
  listDids(): readonly Did[];
  currentIdentity(): Did | null;
  notifyPrefsOf(did: Did): Promise<Pick<NotifyPrefs, 'preview' | 'version'>>;
  kvGet(key: string): Promise<unknown>;
  kvKeysWithPrefix(prefix: string): Promise<readonly string[]>;
  /** The device's time, corrected by the servers' clocks. */
  now(): number;
}

/** Reports the state of pushes on this device, and offers actions that may repair it. */
export function createPushDiagnostics({ tokens, presenter, ...ports }: PushDiagnosticsPorts) {
  async function probeChannel(): Promise<{ id: string; token: string | null } | null> {
    const channel = await ports.selectPushChannel();
    const registered = await channel?.register().catch(unreadable);
    return channel && { id: channel.id, token: registered?.primary ?? null };
  }

  async function reportAccount(did: Did): Promise<PushReport['accounts'][number]> {
    const prefs = await ports.notifyPrefsOf(did).catch(unreadable);
    // Only the current identity is registered for pushes.
    const isCurrent = did === ports.currentIdentity();
    return {
      didShort: bodyOf(did).slice(0, SHORT),
      state: (await tokens.readPushTokenState(did).catch(unreadable)) ?? null,
      previewLevel: prefs?.version ? prefs.preview : 'sender(默认)',
      isPending: isCurrent && (await tokens.hasPendingRegistration().catch(() => false)),
    };
  }

  async function reportGroup(key: string): Promise<PushReport['privateGroups'][number]> {
    const address = key.slice(DEVICE_TAG_PREFIX.length);
    const stored = await ports.kvGet(BIND_STATE_PREFIX + address).catch(unreadable);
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
        ports.checkNotificationPermission().catch(() => '查询失败'),
        probeChannel().catch(unreadable),
        readDiagLog().catch(unreadable),
        ports.ledger.readLedger().catch(unreadable),
        ports.kvKeysWithPrefix(DEVICE_TAG_PREFIX).catch(unreadable),
      ]);
      return {
        at: ports.now(),
        permission,
        channelId: channel?.id ?? null,
        token: channel?.token ?? null,
        accounts: await Promise.all(ports.listDids().map(reportAccount)),
        privateGroups: await Promise.all((groupKeys ?? []).map(reportGroup)),
        ledgerSize: ledger?.length ?? 0,
        coldStart: await readColdStart(),
        log: log ?? [],
      };
    },

    debugPresentTestCall: (media: 'audio' | 'video'): Promise<void> =>
      presenter.presentCall(TEST_CALL_ID, notificationLabel({ kind: 'call', media }, 'sender'), {
        media,
      }),
    debugDismissTestCall: (): Promise<void> => presenter.dismiss(TEST_CALL_ID),

    /** Returns this device's push token, or null if it can't get one. */
    debugRawPushToken: async (): Promise<string | null> =>
      (await tokens.acquireToken().catch(unreadable))?.token ?? null,

    /** Registers this device's push token again, even if the stores already know it. */
    async debugForceRegisterToken(): Promise<void> {
      for (const did of ports.listDids()) {
        await tokens.clearRegisteredState(did).catch(logFailure('[push] 清本地登记状态失败:'));
      }
      await tokens.registerAllAccounts();
    },

    async renewDiagnosticPushToken(): Promise<void> {
      await ports.deleteToken();
      await ports.bindPushAccount(ports.currentIdentity());
    },
  };
}

const unreadable = logFailure('[push/diag] 读取失败:');
