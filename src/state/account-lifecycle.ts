import { serverTimeNow } from '@/core/server-clock';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createSharedRuns } from '@/lib/shared-runs';
import { storedAccount } from '@/services/account/account-list';
import { AUTH_ID_KEY, AUTH_SESSION_KEY } from '@/services/account/auth-keys';
import { readAccountData, tellUnreadable } from '@/services/account/read-account-data';
import { createAccountRevocation, createIdentityRemoval } from './account-cleanup';
import {
  type AccountLifecycleDeps,
  type AccountSession,
  createAccountSession,
  isSameIdentity,
  type StoredIdentity,
} from './account-session';
import { createAccountSignOut } from './account-sign-out';
import type { CreationChain, IdentityContext } from './identity-context';

export type { AccountLifecycleDeps, StoredIdentity } from './account-session';
export type { SignOutResult } from './account-sign-out';

/** Adds identities to this device, switches between them and removes them. */
export function createAccountLifecycle(context: IdentityContext, deps: AccountLifecycleDeps) {
  const session = createAccountSession(context, deps);
  return {
    login: session.login,
    logout: session.logout,
    ...createAccountSignOut(context, deps, session),
    ...createAccountRevocation(context, deps, session),
    ...createIdentityRemoval(context, deps, session),
    ...createIdentitySwitch(context, deps, session),
    ...createAuthHydration(context, deps),
    refreshWalletCreationChain: createChainRefresh(context, deps, session),
  };
}

function createIdentitySwitch(
  context: IdentityContext,
  { accounts, chatOwnerDid, deviceSession, push }: AccountLifecycleDeps,
  session: AccountSession,
) {
  const bindAgain = (did: Did) => push.bind(did).catch(logFailure('[push] 恢复推送登记失败:'));

  return {
    /**
     * "no-session": this device has no keys for the identity or can't read them, so the user has to
     * sign in again.
     */
    async switchIdentity(
      did: Did,
    ): Promise<'unknown' | 'same' | 'push-unbind-failed' | 'ok' | 'no-session'> {
      const auth = context.auth();
      if (did && auth.loggedIn && isSameIdentity(auth.did, did)) return 'same';
      const target = accounts.list().find((entry) => isSameIdentity(entry.did, did));
      if (!did || !target) return 'unknown';

      const before = chatOwnerDid() || auth.did;
      const leaving = before && !isSameIdentity(before, did) ? before : null;
      const generation = context.authGeneration();
      /**
       * Makes the previous identity the current one again after a failed switch. Returns false if
       * there was none, or if the user has signed in to another one meanwhile.
       */
      const stay = (): boolean => {
        if (!leaving || context.authGeneration() !== generation) return false;
        context.setCurrentIdentity(leaving);
        return true;
      };
      if (leaving) {
        context.setCurrentIdentity(null);
        if (!(await session.releasePush(leaving))) {
          stay();
          return 'push-unbind-failed';
        }
      }
      if (await deviceSession.activate(target.did)) {
        session.loginAs(target);
        return 'ok';
      }
      if (leaving && stay()) void bindAgain(leaving);
      return 'no-session';
    },

    nextIdentityAfter: (did: Did) => accounts.firstOtherThan(did),

    /**
     * Stops the current identity's pushes. Call this before another identity signs in on this
     * phone.
     */
    async releasePushForAddIdentity(): Promise<'ok' | 'push-unbind-failed'> {
      const did = context.currentIdentity();
      return !did || (await session.releasePush(did)) ? 'ok' : 'push-unbind-failed';
    },

    /**
     * Turns the current identity's pushes on again if the user hasn't added another identity after
     * all.
     */
    async restorePushAfterAddIdentity(): Promise<void> {
      const did = context.currentIdentity();
      if (did) await bindAgain(did);
    },
  };
}

function createAuthHydration(context: IdentityContext, deps: AccountLifecycleDeps) {
  const { kv, accounts, deviceSession, restoreAccountData, telemetry } = deps;

  async function readSignedIn(): Promise<StoredIdentity | null> {
    const [session, record] = await telemetry.timed('authKv', () =>
      Promise.all([kv.get(AUTH_SESSION_KEY), kv.get(AUTH_ID_KEY)]),
    );
    return session ? storedAccount(record) : null;
  }

  /** Retries until the identity's keys can be read. Before that it can neither send nor receive. */
  async function activateOnceReadable(did: Did): Promise<void> {
    const generation = context.authGeneration();
    await readAccountData(
      () => deviceSession.activateLate(did),
      () => context.authGeneration() === generation,
    );
  }

  async function restore(record: StoredIdentity): Promise<void> {
    const { did } = record;
    const hasKeys = await telemetry.timed('activateSession', () => deviceSession.activate(did));
    if (!hasKeys) {
      await deviceSession.deactivate();
      console.warn(
        '[auth] 本机没有当前身份的设备会话,已停用设备会话(需重新登录该身份):',
        didHex(did).slice(0, 8),
      );
      // When users move to a new phone, everything but the keys is copied. Without keys the
      // identity can't be used there, so this counts as a new installation.
      const isMissing = await deviceSession
        .isMissing(did)
        .catch(logFailure('[auth] 设备会话暂时读不出来:'));
      if (isMissing) return deps.renewInstallation();
    }
    restoreAccountData(did);
    context.assignAuth({ loggedIn: true, ...record });
    context.emitAuth();
    if (!hasKeys) void activateOnceReadable(did);
  }

  async function hydrate(): Promise<void> {
    const begun = serverTimeNow();
    const warn = logFailure('[auth] 恢复登录状态失败:');
    const signedIn = await readSignedIn().catch((error) => {
      // Tells the user that stored data couldn't be read, because they see the welcome page as
      // after a sign-out.
      tellUnreadable();
      return warn(error);
    });
    // If a push has started the app before the user opens it, somebody is signed in already. Their
    // contacts must not be read again, because blocked people could write until that is done.
    if (signedIn && !context.auth().loggedIn) await restore(signedIn).catch(warn);
    // `accounts.hydrate` reads the list of accounts. It runs even if signing in has failed, because
    // the next login would otherwise overwrite the list.
    await telemetry
      .timed('accounts', () =>
        accounts.hydrate(context.auth().loggedIn ? (signedIn ?? null) : null),
      )
      .catch(warn);
    telemetry.markHydrateSub('hydrateAuth', serverTimeNow() - begun);
  }

  const hydrations = createSharedRuns<void>();

  return {
    /**
     * Signs in the identity that was signed in when the app ended. Never fails. If this function is
     * called again while it is running, both callers wait for the same run. This happens if a push
     * starts the app just before the user opens it.
     */
    hydrateAuth: (): Promise<void> => hydrations.run('', hydrate),

    /**
     * The identity whose record is stored on this device. It may be there although nobody is signed
     * in, for example if its keys were missing when the app started.
     */
    async getLocalIdentity(): Promise<StoredIdentity | null> {
      return storedAccount(await kv.get(AUTH_ID_KEY).catch(() => null));
    },
  };
}

/**
 * Looks up on which blockchain a wallet identity was registered. That may have happened on another
 * device.
 */
function createChainRefresh(
  context: IdentityContext,
  { kv, accounts, wallet }: AccountLifecycleDeps,
  session: AccountSession,
) {
  let running: { generation: number; done: Promise<void> } | null = null;

  function take(chain: CreationChain, isActive: () => boolean): void {
    const auth = context.auth();
    if (!isActive() || chain === auth.creationChain) return;

    const next = { ...auth, creationChain: chain };
    context.assignAuth(next);
    context.notifyAuthListeners();
    const { loggedIn: _, ...rest } = next;
    const record: StoredIdentity = { method: 'wallet', ...rest };
    accounts.upsert(record);
    session
      .writeInTurn(async () => {
        if (isActive()) await kv.set(AUTH_ID_KEY, record);
      })
      .catch(logFailure('[wallet-identity] save restored identity failed', { did: record.did }));
  }

  /**
   * Looks up the blockchain of the signed-in wallet identity. Calls during a lookup share its
   * result. Never rejects.
   */
  return function refreshWalletCreationChain(): Promise<void> {
    const { loggedIn, did, method, creationChain } = context.auth();
    const generation = context.authGeneration();
    if (!loggedIn || method !== 'wallet') return Promise.resolve();
    if (running?.generation === generation) return running.done;

    const isActive = () => context.authGeneration() === generation && context.auth().did === did;
    const done = wallet
      .syncCreationChain(did, creationChain, (chain) => take(chain, isActive), isActive)
      .catch(logFailure('[wallet-identity] sync failed; retaining local chain', { did }))
      .then(() => {
        if (running?.done === done) running = null;
      });
    running = { generation, done };
    return done;
  };
}
