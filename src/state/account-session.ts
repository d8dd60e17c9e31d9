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
    /** Loads the account list, and makes the signed-in identity the current one. */
    hydrate(signedIn: AccountEntry | null): Promise<unknown>;
    flush(): Promise<void>;
  };
  deviceSession: {
    /**
     * Makes the app use the identity's keys on this device. False if there are none, if they are
     * suspended, or if they can't be read. Never fails.
     */
    activate(did: Did): Promise<boolean>;
    /**
     * Whether this device holds no keys for the identity, or only suspended ones. Unlike
     * `activate`, fails if the keys can't be read at the moment.
     */
    isMissing(did: Did): Promise<boolean>;
    /**
     * Activates an identity that signed in before its keys could be read. Fails if they still can't
     * be.
     */
    activateLate(did: Did): Promise<void>;
    deactivate(): Promise<void>;
    /** Keeps the keys on this device, but unused, until the identity signs in again. */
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
  /**
   * Whether this device has a chat database of the identity. Also true for one that has signed out.
   */
  hasAccountDb(did: Did): Promise<boolean>;
  deleteAccountDb: ForDid;
  removeAvatarFiles: ForDid;
  removeMediaFiles: ForDid;
  /** Removes the identity's entries outside its database, such as its secrets. */
  removeEntries: ForDid;
  /** Gives this device a new installation id, because its data was copied from another phone. */
  renewInstallation(): Promise<void>;
  endAppLock(): Promise<void>;
  /** Ends the calls and the messaging of the signed-in identity. */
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

/** Loads an identity's chats, contacts and groups into memory, and clears them from it. */
interface AccountDataHooks {
  chatOwnerDid(): Did | null;
  /** Settles when the most recently started load of chats and groups has ended. */
  localAccountDataLoad(): Promise<unknown>;
  loadAccountData(did: Did): void;
  /** Like `loadAccountData`, but loads the chats again even if they are already there. */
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

/**
 * The basic steps of signing in and out, from which switching and removing identities are built.
 */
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
    // This must come before `loadAccountData`, which creates a database for the identity. By an
    // existing database, `endAbandonedLock` recognises who has used this phone before.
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
    // Removes the former identity's notifications, because they show its texts and would open its
    // chats.
    if (former && !isSameIdentity(former, did)) {
      push.clearNotifications().catch(logFailure('[push] 换身份清理通知失败:'));
    }
  }

  /**
   * Ends an app lock whose PIN only former users of this phone know, because it would lock out the
   * new one for good. The lock stays if it protects the chats of another identity, or if the
   * newcomer has used this phone before.
   */
  async function endAbandonedLock(newcomer: Did): Promise<void> {
    if (await deps.hasAccountDb(newcomer)) return;
    // If the list of identities couldn't be read when the app started, `flush` reads it now. If
    // that fails again, it throws and the app lock stays, because it may protect the chats of an
    // identity on that list.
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
    // `flag` and `chain` are already being written. They are put into the queue only so that
    // `written` waits for them too.
    inTurn(() => Promise.all([flag, chain]));
  }

  return {
    leftovers,
    login,
    loginAs: ({ method, did, owner, walletId, creationChain }: AccountEntry): void =>
      login(method, did, owner, walletId, creationChain),

    /** Signs out. The stored identity, the list of identities and the keys stay on this device. */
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

    /** Stops the pushes for this identity. False if some may still reach the phone. */
    async releasePush(did: Did): Promise<boolean> {
      const result = await push.unbind(did).catch((error) => {
        console.warn('[push] 删除推送登记异常:', messageOf(error));
        return 'retry';
      });
      return result !== 'retry';
    },

    /** Queues changes of the stored identity, so that they run one after another. */
    writeInTurn: inTurn,

    /** Resolves when all writes queued so far have ended, whether or not they succeeded. */
    written: (): Promise<void> => inTurn(async () => {}),
  };
}

/** Compares the hex parts, because the same DID can be spelled in several ways. */
export const isSameIdentity = (a: Did, b: Did): boolean => didHex(a) === didHex(b);
