import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import type { AccountFacts } from '@/services/call/signals/push-delivery-stance';
import type * as ContactsSync from '@/services/contacts/contacts-sync';
import type { relayService } from '@/services/relay/relay-service';
import type * as Accounts from '@/state/accounts';
import type * as ChatStore from '@/state/chats';
import type * as ContactStore from '@/state/contacts';

interface HeadlessStartPorts {
  accounts: Pick<typeof Accounts, 'listAccounts' | 'hydrateAccounts' | 'currentIdentity'>;
  accountFacts(): Promise<AccountFacts>;
  chats: Pick<typeof ChatStore, 'authSnapshot' | 'getLocalIdentity' | 'hydrateAuth'>;
  contacts: Pick<typeof ContactStore, 'waitForFreshBlocks'>;
  contactsSync: Pick<typeof ContactsSync, 'loadWhoMayWrite'>;
  relay: Pick<typeof relayService, 'session' | 'setBlockListGate'>;
  openAccountDb(did: Did): Promise<unknown>;
  bindCallAccount(did: Did): Promise<unknown>;
  bindConferenceAccount(did: Did): Promise<unknown>;
  /** Moves messaging to whoever is signed in. */
  startMessaging(): Promise<void>;
}

/**
 * Brings up what a push needs, in a process that the system may have started for nothing else: first
 * what its notification takes, then all else. When the user opens the app, it goes on from there.
 */
export function createHeadlessStart(ports: HeadlessStartPorts) {
  const { accounts, chats, relay } = ports;
  const runs = createSharedRuns<void>();

  async function readAccounts(): Promise<void> {
    if (accounts.listAccounts().length > 0) return;
    const { loggedIn } = await ports.accountFacts();
    await accounts.hydrateAccounts(loggedIn ? await chats.getLocalIdentity() : null);
    console.log(`[push] headless 载入账户清单：${accounts.listAccounts().length} 个`);
    // It knows what the user calls the sender.
    const did = accounts.currentIdentity();
    if (did) await ports.openAccountDb(did);
  }

  async function start(): Promise<void> {
    if (!chats.authSnapshot().loggedIn) await chats.hydrateAuth();
    const { loggedIn, did } = chats.authSnapshot();
    if (!loggedIn) return console.warn('[push] headless 本机没有登录的身份，不启动 relay');
    // There is a screen, or was an earlier push.
    const running = relay.session()?.did;
    if (running && bodyOf(running) === bodyOf(did)) return;

    const blocked = ports.contacts.waitForFreshBlocks(did);
    const whoMayReachMe = Promise.all([blocked, ports.contactsSync.loadWhoMayWrite(did, blocked)]);
    whoMayReachMe.catch(logFailure('[push] headless 屏蔽名单同步中止:'));
    relay.setBlockListGate(did, whoMayReachMe);
    // Nobody waits for these two: signals are kept until then.
    ports
      .bindCallAccount(did)
      .catch(logFailure('[push] headless 挂载呼叫状态机失败，呼叫信令将被丢弃:'));
    ports
      .bindConferenceAccount(did)
      .catch(logFailure('[push] headless 挂载会议监听失败，群会议邀请将被丢弃:'));
    await ports
      .startMessaging()
      .catch(logFailure('[push] headless 启动 relay 失败，来电将拉不到邀请:'));
  }

  // Neither fails: what doesn't come up only lacks.
  return {
    /** Enough to tell for whom a push is, and from whom. */
    readAccountsForPush: (): Promise<void> =>
      runs.run('accounts', readAccounts).catch(logFailure('[push] headless 载入账户清单失败:')),

    startForPush: (): Promise<void> => runs.run('all', start),
  };
}
