import { pushLog } from '@/diagnostics/push-diag-log';
import { logFailure, messageOf, nothingIfDamaged } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import {
  type FirebaseMessaging,
  loadFirebaseMessaging,
  type PushMessage,
} from '@/platform/push/firebase-messaging';
import { kvGet, kvSet } from '@/state/persist';

const LAST_TOKEN_KEY = 'push.fcm.last-token.v1';
const TOKEN_TIMEOUT_MS = 20_000;

export type PushData = PushMessage['data'];

interface FcmChannelPorts {
  loadMessaging(): Promise<FirebaseMessaging | null>;
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
}

/**
 * The phone's push service. The functions never fail: without the service there is no token and no
 * push arrives. If the service doesn't answer, the last known token is used.
 */
export function createFcmChannel(ports: FcmChannelPorts) {
  let loading: Promise<FirebaseMessaging | null> | undefined;

  function load(): Promise<FirebaseMessaging | null> {
    loading ??= ports
      .loadMessaging()
      .catch(logFailure('[push/fcm] 解析 messaging 模块失败:'))
      .then((messaging) => {
        if (messaging) return messaging;
        console.log('[push/fcm] messaging 不可用（SDK 未安装或非 Android），本机无推送能力');
        return null;
      });
    return loading;
  }

  async function rememberToken(token: string): Promise<void> {
    const noted = (async () => {
      if ((await ports.kvGet(LAST_TOKEN_KEY)) !== token) await ports.kvSet(LAST_TOKEN_KEY, token);
    })();
    await noted.catch(logFailure('[push/fcm] 记录本机 token 失败:'));
  }

  async function lastKnownToken(): Promise<string | null> {
    const token = await ports.kvGet(LAST_TOKEN_KEY).catch(() => null);
    if (typeof token !== 'string' || !token) return null;
    pushLog('channel', 'warn', '取新 token 失败，沿用本机上次的 token', { cat: 'network' });
    return token;
  }

  async function freshToken(messaging: FirebaseMessaging): Promise<string> {
    const late = () => new Error(`getToken 超时(${TOKEN_TIMEOUT_MS}ms 未返回)`);
    try {
      const token = await limitTime(messaging.getToken(), TOKEN_TIMEOUT_MS, late);
      if (!token)
        pushLog('channel', 'warn', 'getToken 返回空串，视为取 token 失败', { cat: 'config' });
      return token;
    } catch (error) {
      const details = { cat: 'config', ctx: { err: messageOf(error) } };
      pushLog('channel', 'error', '取 token 失败，本机降级为无推送', details);
      return '';
    }
  }

  /**
   * Runs `attach` when the push service has loaded. The returned function ends the subscription,
   * even if the service is still loading.
   */
  function subscribe(
    attach: (messaging: FirebaseMessaging) => () => void,
    name: string,
  ): () => void {
    let isOver = false;
    let detach = () => {};
    load()
      .then((messaging) => {
        if (messaging && !isOver) detach = attach(messaging);
      })
      .catch(logFailure(`[push/fcm] ${name} 订阅失败:`));
    return () => {
      isOver = true;
      try {
        detach();
      } catch (error) {
        logFailure(`[push/fcm] ${name} 取消订阅失败:`)(error);
      }
    };
  }

  return {
    id: 'fcm',
    platform: 'android',

    isAvailable: async (): Promise<boolean> => (await load()) !== null,

    /** `voip`, a separate token for incoming calls, is never set by this service. */
    async register(): Promise<{ primary: string; voip?: string } | null> {
      const messaging = await load();
      if (!messaging) return null;
      const fresh = await freshToken(messaging);
      if (fresh) await rememberToken(fresh);
      const primary = fresh || (await lastKnownToken());
      return primary ? { primary } : null;
    },

    /** Deletes the token, so that the next registration gets a new one. */
    async unregister(): Promise<void> {
      const messaging = await load();
      if (!messaging) return;
      try {
        await messaging.deleteToken();
      } catch (error) {
        logFailure('[push/fcm] 注销 token 失败:')(error);
        return;
      }
      await ports.kvSet(LAST_TOKEN_KEY, null).catch(logFailure('[push/fcm] 清除本机 token 失败:'));
    },

    onTokenRefresh: (listener: (token: string) => void): (() => void) =>
      subscribe(
        (messaging) =>
          messaging.onTokenRefresh((token) => {
            void rememberToken(token);
            listener(token);
          }),
        'onTokenRefresh',
      ),

    /** Receives pushes while the app is in the foreground. */
    onMessage: (listener: (data: PushData) => void): (() => void) =>
      subscribe((messaging) => messaging.onMessage(({ data }) => listener(data)), 'onMessage'),

    /**
     * Receives the pushes that arrive while the app isn't in front. The system keeps the app
     * running while the handler works, up to a limit.
     */
    async setBackgroundHandler(handler: (data: PushData) => Promise<void>): Promise<void> {
      const messaging = await load();
      if (!messaging) {
        console.log('[push/fcm] SDK 不可用，跳过后台消息处理器注册');
        return;
      }
      try {
        messaging.setBackgroundMessageHandler(({ data }) => handler(data));
      } catch (error) {
        logFailure('[push/fcm] 注册后台消息处理器失败，杀进程后将收不到推送:')(error);
      }
    },
  };
}

export const fcmChannel = createFcmChannel({
  loadMessaging: loadFirebaseMessaging,
  kvGet: (key) => kvGet(key).catch(nothingIfDamaged),
  kvSet,
});
