import { Platform } from 'react-native';
import { messageOf } from '@/lib/errors';

/** A server's message that arrives by the phone's push service. */
export interface PushMessage {
  data: Record<string, string>;
}

export interface FirebaseMessaging {
  /** The token by which the push service finds the app on this phone. */
  getToken(): Promise<string>;
  deleteToken(): Promise<void>;
  /** `onTokenRefresh` and `onMessage` return the function that unsubscribes. */
  onTokenRefresh(listener: (token: string) => void): () => void;
  /** Called only for messages that arrive while the app is in front. */
  onMessage(listener: (message: PushMessage) => void): () => void;
  /**
   * The handler gets the messages that arrive while the app isn't in front. The system may start
   * the app for them without a screen, and end it afterwards.
   */
  setBackgroundMessageHandler(handler: (message: PushMessage) => Promise<void>): void;
}

/** Whether this platform can receive pushes. On others, no device is registered for them. */
export const hasPushService: boolean = Platform.OS === 'android';

/**
 * Connects to the phone's push service. `null` if the platform has none, or if the app was built
 * without a Firebase project.
 */
export async function loadFirebaseMessaging(): Promise<FirebaseMessaging | null> {
  if (!hasPushService) return null;
  try {
    const firebase = await import('@react-native-firebase/messaging');
    const messaging = firebase.getMessaging();
    return {
      getToken: () => firebase.getToken(messaging),
      deleteToken: () => firebase.deleteToken(messaging),
      onTokenRefresh: (listener) => firebase.onTokenRefresh(messaging, listener),
      onMessage: (listener) =>
        firebase.onMessage(messaging, async ({ data }) => listener({ data: asTexts(data) })),
      setBackgroundMessageHandler: (handler) =>
        firebase.setBackgroundMessageHandler(messaging, ({ data }) =>
          handler({ data: asTexts(data) }),
        ),
    };
  } catch (error) {
    console.warn('[push/fcm] messaging 不可用（dev client 重新构建过吗？）:', messageOf(error));
    return null;
  }
}

const asTexts = (data: object = {}): Record<string, string> =>
  Object.fromEntries(
    Object.entries(data).map(([key, value]) => [
      key,
      typeof value === 'object' ? JSON.stringify(value) : String(value),
    ]),
  );
