import { bodyOf } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { wakuTransport } from '@/platform/waku';
import { bindCallAccount } from '@/services/call/device-store/call-store';
import { readAccountFacts } from '@/services/call/signals/push-delivery-stance';
import { bindConferenceAccount } from '@/services/conference/invites/pending-conference-invites';
import { loadWhoMayWrite } from '@/services/contacts/contacts-sync';
import { messageRuntime } from '@/services/relay/message-runtime';
import { relayService } from '@/services/relay/relay-service';
import type * as Accounts from '@/state/accounts';
import type * as ChatStore from '@/state/chats';
import type * as ContactStore from '@/state/contacts';
import { openAccountDb } from '@/state/db/account-db';
import { kvGet } from '@/state/persist';

interface HeadlessStartPorts {
  accounts: Pick<typeof Accounts, 'listAccounts' | 'hydrateAccounts' | 'currentIdentity'>;
  chats: Pick<typeof ChatStore, 'authSnapshot' | 'getLocalIdentity' | 'hydrateAuth'>;
  contacts: Pick<typeof ContactStore, 'waitForFreshBlocks'>;
}

/**
 * Starts the parts of the app that a push needs, when the system has started the app only for that
 * push. The parts for the notification come first. If the user then opens the app, it continues
 * with the parts that already run.
 */
export function createHeadlessStart({ accounts, chats, contacts }: HeadlessStartPorts) {
  const runs = createSharedRuns<void>();

  async function readAccounts(): Promise<void> {
    if (accounts.listAccounts().length > 0) return;
    const { loggedIn } = await readAccountFacts({ get: kvGet });
    await accounts.hydrateAccounts(loggedIn ? await chats.getLocalIdentity() : null);
    console.log(`[push] headless 载入账户清单：${accounts.listAccounts().length} 个`);
    // Opens the identity's database, because the notification needs the names that the user gave to
    // contacts.
    const did = accounts.currentIdentity();
    if (did) await openAccountDb(did);
  }

  async function start(): Promise<void> {
    if (!chats.authSnapshot().loggedIn) await chats.hydrateAuth();
    const { loggedIn, did } = chats.authSnapshot();
    if (!loggedIn) return console.warn('[push] headless 本机没有登录的身份，不启动 relay');
    // If the app is open, or an earlier push has started it, messaging already runs.
    const running = relayService.session()?.did;
    if (running && bodyOf(running) === bodyOf(did)) return;

    const blocked = contacts.waitForFreshBlocks(did);
    const whoMayReachMe = Promise.all([blocked, loadWhoMayWrite(did, blocked)]);
    whoMayReachMe.catch(logFailure('[push] headless 屏蔽名单同步中止:'));
    relayService.setBlockListGate(did, whoMayReachMe);
    // Messaging doesn't wait until calls and meetings are ready, because their signals are kept
    // until then.
    bindCallAccount(did).catch(logFailure('[push] headless 挂载呼叫状态机失败，呼叫信令将被丢弃:'));
    bindConferenceAccount(did).catch(
      logFailure('[push] headless 挂载会议监听失败，群会议邀请将被丢弃:'),
    );
    await messageRuntime
      .onMessageAccountChanged(wakuTransport)
      .catch(logFailure('[push] headless 启动 relay 失败，来电将拉不到邀请:'));
  }

  // Neither function fails. If a part of the app can't be started, the others work without it.
  return {
    /** Loads the data needed to find out which identity a push is for and who sent it. */
    readAccountsForPush: (): Promise<void> =>
      runs.run('accounts', readAccounts).catch(logFailure('[push] headless 载入账户清单失败:')),

    startForPush: (): Promise<void> => runs.run('all', start),
  };
}
