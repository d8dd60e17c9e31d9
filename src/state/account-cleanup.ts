import { type Did, didHex } from '@/lib/did';
import { CodedError, logFailure, messageOf } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { whileCurrent } from '@/lib/while-current';
import { AUTH_ID_KEY, AUTH_SESSION_KEY } from '@/services/account/auth-keys';
import type { DeletionStep } from './account-leftovers';
import { type AccountLifecycleDeps, type AccountSession, isSameIdentity } from './account-session';
import type { SignOutResult } from './account-sign-out';
import { type IdentityContext, SIGNED_OUT } from './identity-context';

/** How long removing an identity waits for its calls and messaging to stop. */
const SERVICES_MS = 5000;

type Stage = [name: string, work: Promise<unknown>];

/**
 * Removes an identity's data from this device after the identity was deleted for good. Its server
 * entries, and with them its push registration, no longer exist.
 */
export function createAccountRevocation(
  context: IdentityContext,
  deps: AccountLifecycleDeps,
  session: AccountSession,
) {
  const { kv, accounts, deviceSession, secrets } = deps;
  const { leftovers } = session;

  /**
   * Deletes the stored sign-in, so that the app's next start doesn't sign in the removed identity.
   * Does nothing if somebody has signed in since `generation` was read.
   */
  function removeStoredIdentity(generation: number): Promise<void> {
    return session.writeInTurn(async () => {
      if (context.authGeneration() !== generation) return;
      await kv.remove(AUTH_ID_KEY);
      if (context.authGeneration() === generation) await kv.remove(AUTH_SESSION_KEY);
    });
  }

  /** Runs every step even if one fails. Rejects at the end if data of the identity may be left. */
  async function cleanUp(
    did: Did,
    earlier: readonly Stage[] = [],
    loaded: Promise<unknown> = Promise.resolve(),
  ): Promise<void> {
    if (!did) return settle(did, earlier);
    await leftovers.whileNoted(did, (step) => {
      accounts.remove(did);
      deps.clearAccountScopedMemory(did);
      const warn = logFailure('[accounts] revoke waiting for local load failed', { did });
      const database = step(loaded.catch(warn)).then(() => deps.deleteAccountDb(did));
      return settle(did, [
        ...earlier,
        ['device-session', deviceSession.clearForDid(did, { strict: true })],
        ['remark-key', secrets.clearRemarkPdk(did)],
        ['wallet-identity', secrets.clearWalletIdentity(did)],
        ['database', database],
        ['avatar-files', deps.removeAvatarFiles(did)],
        ['media-files', deps.removeMediaFiles(did)],
        // The identity's entries outside its database go last, because work that is still running
        // may write new ones.
        ['entries', step(database.catch(() => {})).then(() => deps.removeEntries(did))],
      ]);
    });
  }

  async function settle(did: Did, begun: readonly Stage[]): Promise<void> {
    const stages: Stage[] = [...begun, ['accounts', accounts.flush()]];
    const outcomes = await Promise.allSettled(stages.map(([, work]) => work));
    const failed = outcomes.filter((outcome, index) => {
      if (outcome.status === 'fulfilled') return false;
      const stage = stages[index]?.[0];
      console.warn('[accounts] revoke cleanup failed', {
        did,
        stage,
        message: messageOf(outcome.reason),
      });
      return true;
    });
    if (failed.length > 0) throw new CodedError('ERR_REVOKE_LOCAL_CLEANUP');
  }

  /** Signs out immediately. The promise settles when the cleanup has ended. */
  async function revokeIdentity(): Promise<void> {
    const did = deps.chatOwnerDid() || context.auth().did;
    context.assignAuth(SIGNED_OUT);
    context.setCurrentIdentity(null);
    deps.clearRevokedSessionState();
    deps.push.clearNotifications().catch(logFailure('[accounts] 注销清理通知失败:'));
    context.emitAuth();
    const removal = removeStoredIdentity(context.authGeneration());
    removal.catch(logFailure('[accounts] 注销清理登录标记失败:'));
    await cleanUp(did, [['auth', removal]], deps.localAccountDataLoad());
  }

  function currentResult(): SignOutResult {
    const { loggedIn, did } = context.auth();
    return loggedIn ? { kind: 'switched', did } : { kind: 'welcome' };
  }

  /**
   * Removes the signed-in identity from this device after it was deleted for good. Then switches to
   * the next one, unless the user has signed in to another one in the meantime.
   */
  async function revokeAndSwitch(): Promise<SignOutResult> {
    const revoked = revokeIdentity();
    const next = await whileCurrent(context.authGeneration, async (step) => {
      await step(revoked);
      for (const entry of accounts.list()) {
        if (await step(deviceSession.activate(entry.did))) return entry;
        console.warn('[accounts] 注销后跳过无设备会话的身份:', didHex(entry.did).slice(0, 8));
      }
      return null;
    });
    if (!next || next === 'stale') return currentResult();

    session.loginAs(next);
    await session.written();
    await accounts.flush();
    return { kind: 'switched', did: next.did };
  }

  return {
    revokeIdentity,

    /**
     * Called at app start: deletes what is left of identities whose removal from this device failed
     * or was interrupted. Never fails.
     */
    async finishCleanups(): Promise<void> {
      const dids = await leftovers.list().catch(logFailure('[accounts] leftovers not read:'));
      const { loggedIn, did: signedIn } = context.auth();
      const finish = (did: Did) =>
        loggedIn && isSameIdentity(signedIn, did)
          ? leftovers.keep(did)
          : // Entries about the signed-in identity's groups must stay, so the groups load first.
            cleanUp(did, [], deps.localAccountDataLoad());
      await Promise.all(
        (dids ?? []).map((did) =>
          finish(did).catch(logFailure('[accounts] leftovers stay', { did })),
        ),
      );
    },

    async revokeIdentityAndSwitch(did: Did): Promise<SignOutResult> {
      const { loggedIn, did: signedIn } = context.auth();
      const work =
        loggedIn && isSameIdentity(signedIn, did)
          ? revokeAndSwitch()
          : cleanUp(did).then(currentResult);
      return work.catch((error) => {
        logFailure('[accounts] revoke completion failed', { did })(error);
        return currentResult();
      });
    },
  };
}

/** Takes an identity off this device, with everything that belongs to it. */
export function createIdentityRemoval(
  context: IdentityContext,
  deps: AccountLifecycleDeps,
  session: AccountSession,
) {
  const { kv, accounts, deviceSession, secrets } = deps;
  const { leftovers } = session;

  /**
   * Returns whether the step succeeded. A failed one is only logged, so that the remaining steps
   * still run.
   */
  async function attempt(label: string, step: () => unknown): Promise<boolean> {
    try {
      await step();
      return true;
    } catch (error) {
      console.warn(`[accounts] 移除身份:${label}失败(继续):`, messageOf(error));
      return false;
    }
  }

  async function removeSecrets(did: Did): Promise<void> {
    const groupIds = await deps
      .listGroupIds(did)
      .catch(logFailure('[accounts] 移除身份:群列表读不出来,该身份的群钥会残留在系统安全存储:'));
    for (const groupId of groupIds ?? []) {
      await attempt('清群钥环', () => secrets.clearGroupKeyRing(did, groupId));
      await attempt('清隐私群 gk', () => secrets.clearGk(did, groupId));
      await attempt('清隐私群邀请版本', () => secrets.clearPrivacyInviteVer(did, groupId));
    }
    await attempt('清备注 PDK', () => secrets.clearRemarkPdk(did));
    await attempt('privacy leave records', () => secrets.clearPrivacyLeaves(did));
    await attempt('clear wallet creation chain', () => secrets.clearWalletIdentity(did));
    await attempt('清两步验证标记', () => secrets.clearTwoFactor(did));
  }

  async function endUse(): Promise<void> {
    // The services must end before the data is removed, or they would write it again. `late` is the
    // error if they take too long.
    const late = () => new Error('still running');
    await attempt('停止通话和消息', () => limitTime(deps.endServices(), SERVICES_MS, late));
    await attempt('清理通知', deps.push.clearNotifications);
  }

  /**
   * Removes everything that this device stores for the identity. Fails if messages, files or other
   * entries may be left, so that the next start deletes them. Other failures are only logged.
   */
  async function removeData(did: Did, isSignedIn: boolean, step: DeletionStep): Promise<void> {
    accounts.remove(did);
    if (isSignedIn) {
      // The sign-in record goes first: if the app is closed during the removal, the next start must
      // not sign in a half-removed identity.
      await attempt('清身份记录', () => kv.remove(AUTH_ID_KEY));
      await attempt('清会话标记', () => kv.remove(AUTH_SESSION_KEY));
    }
    await step(attempt('清设备会话', () => deviceSession.clearForDid(did)));
    await step(removeSecrets(did));
    await attempt('清内存', () => deps.clearAccountScopedMemory(did));
    await step(attempt('清拉取游标', () => deps.clearCursors(did)));
    if (isSignedIn) await attempt('清会话状态', () => deps.clearCurrentSessionState());
    const areGone = [
      await step(attempt('删加密库', () => deps.deleteAccountDb(did))),
      await step(attempt('avatar file cleanup', () => deps.removeAvatarFiles(did))),
      await step(attempt('media file cleanup', () => deps.removeMediaFiles(did))),
    ];
    await deps.removeEntries(did);
    if (areGone.includes(false)) throw new CodedError('ERR_REVOKE_LOCAL_CLEANUP');
  }

  return {
    async removeIdentity(did: Did): Promise<'unknown' | 'push-unbind-failed' | 'ok'> {
      if (!did || !accounts.list().some((entry) => isSameIdentity(entry.did, did))) {
        return 'unknown';
      }
      const isInUse = () => context.auth().loggedIn && isSameIdentity(context.auth().did, did);
      const isSignedIn = isInUse();
      const next = accounts.firstOtherThan(did);
      if (isSignedIn) context.setCurrentIdentity(next?.did ?? null);
      if (!(await session.releasePush(did))) {
        if (isSignedIn) context.setCurrentIdentity(did);
        return 'push-unbind-failed';
      }
      // Stopping the pushes may have taken long, and the user may have switched identities
      // meanwhile.
      if (isInUse() !== isSignedIn) return 'unknown';

      if (isSignedIn) await endUse();
      await attempt('清其余记录', () =>
        leftovers.whileNoted(did, (step) => removeData(did, isSignedIn, step)),
      );
      if (!isSignedIn) return 'ok';
      if (next) {
        if (!(await deviceSession.activate(next.did))) {
          console.warn(
            '[accounts] 切到下一个身份时本机无其设备会话,需重新登录该身份:',
            didHex(next.did).slice(0, 8),
          );
        }
        session.loginAs(next);
        return 'ok';
      }
      context.assignAuth(SIGNED_OUT);
      context.emitAuth();
      return 'ok';
    },
  };
}
