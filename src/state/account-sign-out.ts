import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { AUTH_ID_KEY, AUTH_SESSION_KEY } from '@/services/account/auth-keys';
import { type AccountLifecycleDeps, type AccountSession, isSameIdentity } from './account-session';
import type { IdentityContext } from './identity-context';

export type SignOutResult =
  | { kind: 'switched'; did: Did }
  | { kind: 'welcome' }
  /** The sign-out was abandoned, because pushes for the identity would still arrive. */
  | { kind: 'push-unbind-failed' };

/** Signs an identity out of this device and signs the next one in. */
export function createAccountSignOut(
  context: IdentityContext,
  deps: AccountLifecycleDeps,
  session: AccountSession,
) {
  const { kv, accounts, deviceSession, push } = deps;

  async function rollBack(did: Did): Promise<void> {
    context.setCurrentIdentity(did);
    await kv.set(AUTH_SESSION_KEY, true).catch(logFailure('[auth] 保存登录标记失败:'));
    await push.bind(did).catch(logFailure('[push] sign-out rollback failed:'));
  }

  /**
   * Signs in another identity from this device's list. Removes those from the list whose keys are
   * missing or can't be read.
   */
  async function switchToNext(did: Did): Promise<Did | null> {
    for (const entry of accounts.list()) {
      if (isSameIdentity(entry.did, did)) continue;
      if (await deviceSession.activate(entry.did)) {
        // `loginAs` stores that somebody is signed in before it stores who. If the app is closed in
        // between, it must not start with the former identity: that one's keys are suspended, which
        // would look as if this phone's data had been copied from another phone.
        await kv.remove(AUTH_ID_KEY).catch(logFailure('[auth] former identity not removed:'));
        session.loginAs(entry);
        return entry.did;
      }
      console.warn('[accounts] 自动切换跳过无设备会话的身份:', didHex(entry.did).slice(0, 8));
      accounts.remove(entry.did);
    }
    return null;
  }

  /**
   * Signs the identity out, but keeps its keys on this device, so that it counts as the same device
   * at the next sign-in. The keys also stay if a server says that this device was removed, because
   * the server could be lying.
   */
  async function signOut(did: Did, voluntary: boolean): Promise<SignOutResult> {
    context.setCurrentIdentity(null);
    if (voluntary && !(await session.releasePush(did))) {
      context.setCurrentIdentity(did);
      return { kind: 'push-unbind-failed' };
    }
    await push.clearNotifications().catch(logFailure('[accounts] 退出身份清理通知失败:'));
    try {
      await kv.remove(AUTH_SESSION_KEY);
      await deviceSession.suspend(did);
    } catch (error) {
      await rollBack(did);
      throw error;
    }
    deps.stopOutbox();

    const next = await switchToNext(did);
    if (!next) session.logout();
    accounts.remove(did);
    if (next) {
      await session.written();
    } else {
      await deviceSession.deactivate();
      await kv.remove(AUTH_ID_KEY);
      await kv.remove(AUTH_SESSION_KEY);
    }
    await accounts.flush();
    return next ? { kind: 'switched', did: next } : { kind: 'welcome' };
  }

  return {
    async signOutCurrentIdentity(): Promise<SignOutResult> {
      const { loggedIn, did } = context.auth();
      if (!loggedIn) return { kind: 'welcome' };
      await session.written();
      return signOut(did, true);
    },

    /**
     * Signs out because a server says that this device was removed. `generation` is the sign-in at
     * the time of that answer: if the user has signed in again since, nothing happens.
     */
    async signOutRemovedDevice(
      did: Did,
      generation: number,
    ): Promise<'stale' | 'switched' | 'welcome'> {
      if (!isSignedInAt(context, did, generation)) return 'stale';
      await session.written();
      if (!isSignedInAt(context, did, generation)) return 'stale';
      const { kind } = await signOut(context.auth().did, false);
      return kind === 'switched' ? 'switched' : 'welcome';
    },
  };
}

function isSignedInAt(context: IdentityContext, did: Did, generation: number): boolean {
  const auth = context.auth();
  return auth.loggedIn && isSameIdentity(auth.did, did) && context.authGeneration() === generation;
}
