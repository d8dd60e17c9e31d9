import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { receivedDids } from '@/lib/received-values';
import type { appState } from '@/platform/app-state';
import { acctTag } from '@/services/push/account-tag';
import type { createTokenRegistry } from './create-token-registry';
import type { RegistrationResult } from './registration-result';

const PENDING_UNBINDS_KEY = 'push.token.unbind.pending.v1';

/**
 * A failed registration is repeated this long after the app was opened, so that the connections
 * have come back.
 */
const FOREGROUND_RETRY_DELAY_MS = 15_000;
const FOREGROUND_RETRY_MIN_INTERVAL_MS = 5 * 60_000;

interface PushLifecyclePorts {
  registry: Pick<
    ReturnType<typeof createTokenRegistry>,
    | 'isCurrent'
    | 'registerAllAccounts'
    | 'retryPendingRegistrations'
    | 'onPushTokenRefreshed'
    | 'unregisterPushToken'
    | 'hasPendingRegistration'
    | 'acquireToken'
  >;
  currentIdentity(): Did | null;
  setPushAccountContext(accountTag: string | null, isSignedIn: boolean): void;
  /**
   * Calls the listener when the push service has changed the token. Null while there is no push
   * service.
   */
  subscribeTokenRefresh(listener: () => void): Promise<(() => void) | null>;
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  /** The device's time, corrected by the servers' clocks. */
  now(): number;
}

/**
 * Keeps the registrations at the stores up to date with the identity that is signed in. When the
 * user signs out or switches to another identity, the old registration is deleted. If that fails,
 * it is tried again at the next sign-in.
 */
export function createPushLifecycle(ports: PushLifecyclePorts) {
  const { registry, now } = ports;
  const inTurn = createQueue();
  let refreshes: Promise<(() => void) | null> | null = null;
  let lastRetryAt = Number.NEGATIVE_INFINITY;
  let isRetrying = false;

  function tellPhone(did: Did | null): void {
    try {
      ports.setPushAccountContext(did ? acctTag(did) : null, Boolean(did));
    } catch (error) {
      logFailure('[push] 同步原生账号归属失败:')(error);
    }
  }

  /**
   * Registers again whenever the push service changes the token, until the app ends. Without a push
   * service, the next sign-in tries again.
   */
  async function followTokenRefreshes(): Promise<void> {
    refreshes ??= ports
      .subscribeTokenRefresh(
        () => void registry.onPushTokenRefreshed().catch(logFailure('[push] 换发后重登记失败:')),
      )
      .catch((error) => {
        logFailure('[push] 订阅 token 换发失败(换发后将静默失效):')(error);
        return null;
      });
    if (!(await refreshes)) refreshes = null;
  }

  const readOwed = async (): Promise<Did[]> => receivedDids(await ports.kvGet(PENDING_UNBINDS_KEY));

  const noteOwed = (did: Did, isOwed: boolean): Promise<void> =>
    inTurn(async () => {
      const owed = await readOwed();
      if (!isOwed && !owed.includes(did)) return;
      const others = owed.filter((other) => other !== did);
      await ports.kvSet(PENDING_UNBINDS_KEY, isOwed ? [...others, did] : others);
    });

  async function unbind(did: Did): Promise<'done' | 'retry'> {
    tellPhone(ports.currentIdentity());
    const outcome = await registry.unregisterPushToken(did).then(outcomeOf, (error) => {
      logFailure('[push] 删除推送登记异常:')(error);
      return 'retry' as const;
    });
    await noteOwed(did, outcome === 'retry').catch(logFailure('[push] 记录待删除推送登记失败:'));
    return outcome;
  }

  async function payOwed(): Promise<void> {
    for (const did of await readOwed()) {
      if (registry.isCurrent(did)) await noteOwed(did, false);
      else await unbind(did);
    }
  }

  async function retryPushOnForeground(): Promise<
    'busy' | 'idle' | 'throttled' | 'no-token' | 'retried'
  > {
    if (isRetrying) return 'busy';
    isRetrying = true;
    try {
      if (!(await registry.hasPendingRegistration())) return 'idle';
      if (now() - lastRetryAt < FOREGROUND_RETRY_MIN_INTERVAL_MS) return 'throttled';
      lastRetryAt = now();
      if (!(await registry.acquireToken())) {
        console.log('[push] 回到前台补登记:仍取不到 token,5 分钟内不再试');
        return 'no-token';
      }
      console.log('[push] 回到前台补登记上次失败的账户');
      await registry.retryPendingRegistrations();
      return 'retried';
    } finally {
      isRetrying = false;
    }
  }

  return {
    /**
     * Registers this phone for the pushes of the signed-in identity. Pass null after signing out.
     * Never fails, because the app also works without pushes.
     */
    async bindPushAccount(did: Did | null): Promise<void> {
      tellPhone(did);
      if (!did) return;
      try {
        await followTokenRefreshes();
        await payOwed();
        await registry.retryPendingRegistrations();
        await registry.registerAllAccounts();
      } catch (error) {
        logFailure('[push] 绑定账号失败(本机可能收不到推送):')(error);
      }
    },

    /**
     * Ends push notifications for an identity on this phone. "retry" means that they may still
     * arrive, and that the store is asked again at the next sign-in.
     */
    unbindPushAccount: async (did: Did | null): Promise<'done' | 'retry'> =>
      did ? unbind(did) : 'done',

    retryPushOnForeground,

    /**
     * Repeats a failed registration after the app has been opened again, for example if the phone
     * was offline at the start.
     */
    watchForegroundPushRetry(app: typeof appState): () => void {
      let timer: ReturnType<typeof setTimeout> | undefined;
      const cancel = () => {
        clearTimeout(timer);
        timer = undefined;
      };
      const retry = () => {
        timer = undefined;
        if (app.current !== 'active') return;
        retryPushOnForeground().catch(logFailure('[push] 回到前台补登记失败:'));
      };
      const end = app.subscribe((state) => {
        if (state === 'background') cancel();
        else if (state === 'active') timer ??= setTimeout(retry, FOREGROUND_RETRY_DELAY_MS);
      });
      return () => {
        cancel();
        end();
      };
    },
  };
}

function outcomeOf(result: RegistrationResult): 'done' | 'retry' {
  if (result.ok) return 'done';
  const text = result.retryable
    ? '删除推送登记失败(网络),稍后重试:'
    : '删除推送登记未成功(不可重试):';
  console.warn(`[push] ${text}`, result.reason);
  return result.retryable ? 'retry' : 'done';
}
