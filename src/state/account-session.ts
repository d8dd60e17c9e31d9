import type { HydrateSubStep } from '@/diagnostics/cold-start-format';
import { type Did, didHex } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import type { AccountEntry } from '@/services/account/account-list';
import { AUTH_ID_KEY, AUTH_SESSION_KEY } from '@/services/account/auth-keys';
import { createLeftovers } from './account-leftovers';
import {
  type AuthMethod,
  type CreationChain,
  type IdentityContext,
  SIGNED_OUT,
} from './identity-context';

export type StoredIdentity = AccountEntry;

type ForDid = (did: Did) => Promise<unknown>;
type ForGroup = (did: Did, groupId: string) => Promise<unknown>;

export interface AccountLifecycleDeps extends AccountDataHooks {
  kv: {
    get(key: string): Promise<unknown>;
    set(key: string, value: unknown): Promise<void>;
    remove(key: string): Promise<void>;
  };
  accounts: {
    list(): readonly AccountEntry[];
    upsert(entry: AccountEntry): unknown;
    remove(did: Did): unknown;
    firstOtherThan(did: Did): AccountEntry | null;
    /** Also makes the signed-in identity the current one. */
    hydrate(signedIn: AccountEntry | null): Promise<unknown>;
    flush(): Promise<void>;
  };
  deviceSession: {
    /** False when this device holds no keys for the identity. Never fails. */
    activate(did: Did): Promise<boolean>;
    /** The same for certain: fails when the keys can't be read now. */
    isMissing(did: Did): Promise<boolean>;
    /** For an identity that has begun without its keys. Fails while they can't be read. */
    activateLate(did: Did): Promise<void>;
    deactivate(): Promise<void>;
    /** Puts the keys aside, for when the identity signs in again. */
    suspend: ForDid;
    clearForDid(did: Did, options?: { strict?: boolean }): Promise<void>;
  };
  push: {
    unbind(did: Did): Promise<'done' | 'retry'>;
    bind: ForDid;
    clearNotifications(): Promise<void>;
  };
  secrets: {
    clearRemarkPdk: ForDid;
    clearWalletIdentity: ForDid;
    clearTwoFactor: ForDid;
    clearPrivacyLeaves: ForDid;
    clearGroupKeyRing: ForGroup;
    clearGk: ForGroup;
    clearPrivacyInviteVer: ForGroup;
  };
  clearCursors: ForDid;
  /** Whether anything of the identity's chats is kept here, though it may have signed out. */
  hasAccountDb(did: Did): Promise<boolean>;
  deleteAccountDb: ForDid;
  removeAvatarFiles: ForDid;
  removeMediaFiles: ForDid;
  /** Whatever else is kept under the identity's name, secrets too. */
  removeEntries: ForDid;
  /** Makes another installation of this one, which came here from another phone. */
  renewInstallation(): Promise<void>;
  endAppLock(): Promise<void>;
  /** Ends calls and messaging of whoever is signed in. */
  endServices(): Promise<void>;
  wallet: {
    syncCreationChain(
      did: Did,
      known: CreationChain | undefined,
      onChain: (chain: CreationChain) => void,
      isActive: () => boolean,
    ): Promise<unknown>;
    remember(did: Did, chain: CreationChain): Promise<unknown>;
  };
  telemetry: {
    timed<T>(name: HydrateSubStep, step: () => Promise<T>): Promise<T>;
    markHydrateSub(name: HydrateSubStep, ms: number): void;
  };
}

/** The identity's chats, contacts and groups in memory and in its database. */
interface AccountDataHooks {
  chatOwnerDid(): Did | null;
  /** Settles when the load that began last has ended. */
  localAccountDataLoad(): Promise<unknown>;
  loadAccountData(did: Did): void;
  /** The same, but always anew. */
  restoreAccountData(did: Did): void;
  resetSyncStatus(): void;
  clearSessionState(): void;
  clearRevokedSessionState(): void;
  clearCurrentSessionState(): void;
  stopOutbox(): void;
  clearAccountScopedMemory(did: Did): void;
  listGroupIds(did: Did): Promise<readonly string[]>;
}

export type AccountSession = ReturnType<typeof createAccountSession>;

/** Signs in and out, which everything else in the life of an identity is made of. */
export function createAccountSession(context: IdentityContext, deps: AccountLifecycleDeps) {
  const { kv, accounts, push, wallet } = deps;
  const inTurn = createQueue();
  const leftovers = createLeftovers(kv, inTurn);

  function login(
    method: AuthMethod,
    did: Did,
    owner?: string,
    walletId?: string,
    creationChain?: CreationChain,
  ): void {
    const former = deps.chatOwnerDid();
    const listed = accounts.list().find((entry) => isSameIdentity(entry.did, did));
    // Before their chats are loaded, which makes a database for whoever has none.
    if (!listed) endAbandonedLock(did).catch(logFailure('[auth] 关闭前任用户的应用锁失败:'));
    deps.loadAccountData(did);
    const chain = method === 'wallet' ? (creationChain ?? listed?.creationChain) : undefined;
    const record: StoredIdentity = {
      did,
      method,
      ...(owner && { owner }),
      ...(walletId && { walletId }),
      ...(chain && { creationChain: chain }),
    };
    context.assignAuth({ loggedIn: true, ...record });
    context.emitAuth();
    deps.resetSyncStatus();
    void leftovers.keep(did);
    save(record);
    accounts.upsert(record);

    const before = context.currentIdentity();
    context.setCurrentIdentity(did);
    if (before && !isSameIdentity(before, did)) {
      push.unbind(before).catch(logFailure('[push] login:删除旧身份推送登记失败:'));
    }
    // They show names and texts of the former identity, and would lead into its chats.
    if (former && !isSameIdentity(former, did)) {
      push.clearNotifications().catch(logFailure('[push] 换身份清理通知失败:'));
    }
  }

  /**
   * Only those who have left know the PIN, so it would shut the newcomer out for good. It stays
   * while it guards anybody else's chats, and for those who come back.
   */
  async function endAbandonedLock(newcomer: Did): Promise<void> {
    if (await deps.hasAccountDb(newcomer)) return;
    // Fails, and leaves the lock, where storage may yet name somebody.
    await accounts.flush();
    const others = accounts.list().filter(({ did }) => !isSameIdentity(did, newcomer));
    const areGone = await Promise.all(others.map(({ did }) => deps.deviceSession.isMissing(did)));
    if (areGone.every(Boolean)) await deps.endAppLock();
  }

  function save(record: StoredIdentity): void {
    inTurn(() => kv.set(AUTH_ID_KEY, record)).catch(logFailure('[auth] 保存当前身份失败:'));
    const flag = kv.set(AUTH_SESSION_KEY, true).catch(logFailure('[auth] 保存登录标记失败:'));
    const { did, creationChain } = record;
    const chain =
      creationChain &&
      wallet
        .remember(did, creationChain)
        .catch(logFailure('[wallet-identity] save creation chain failed', { did }));
    // Both have begun already; whoever waits for the writes waits for them too.
    inTurn(() => Promise.all([flag, chain]));
  }

  return {
    leftovers,
    login,
    loginAs: ({ method, did, owner, walletId, creationChain }: AccountEntry): void =>
      login(method, did, owner, walletId, creationChain),

    /** Keeps the record, the account list and the keys, so that the login screen can offer them. */
    logout(): void {
      const did = deps.chatOwnerDid() || context.auth().did;
      const before = context.currentIdentity();
      context.assignAuth(SIGNED_OUT);
      context.setCurrentIdentity(null);
      if (did) {
        if (before) push.unbind(did).catch(logFailure('[push] 退出登录删除推送登记失败:'));
        push.clearNotifications().catch(logFailure('[push] 登出清理通知失败:'));
      }
      deps.clearSessionState();
      context.emitAuth();
      kv.remove(AUTH_SESSION_KEY).catch(logFailure('[auth] 清理登录标记失败:'));
    },

    /** Whether no push for this identity will reach the phone any more. */
    async releasePush(did: Did): Promise<boolean> {
      const result = await push.unbind(did).catch((error) => {
        console.warn('[push] 删除推送登记异常:', messageOf(error));
        return 'retry';
      });
      return result !== 'retry';
    },

    /** Changes of the stored identity, one after another. */
    writeInTurn: inTurn,

    /** Resolves when everything that was to be written until now is written, or has failed. */
    written: (): Promise<void> => inTurn(async () => {}),
  };
}

/** The same identity can be written in several ways. */
export const isSameIdentity = (a: Did, b: Did): boolean => didHex(a) === didHex(b);
