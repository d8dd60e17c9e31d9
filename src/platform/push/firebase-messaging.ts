import { Platform } from 'react-native';
import { messageOf } from '@/lib/errors';

/** What a server tells the app by way of the phone's push service. */
export interface PushMessage {
  data: Record<string, string>;
}

export interface FirebaseMessaging {
  /** Under which the push service knows the app on this phone. */
  getToken(): Promise<string>;
  deleteToken(): Promise<void>;
  /** This and the next give the function that ends it. */
  onTokenRefresh(listener: (token: string) => void): () => void;
  /** Hears only what comes while the app is in front. */
  onMessage(listener: (message: PushMessage) => void): () => void;
  /** Gets all else. The system may start the app for it, without a screen, and end it afterwards. */
  setBackgroundMessageHandler(handler: (message: PushMessage) => Promise<void>): void;
}

/** Whether pushes can come at all. Elsewhere no server ever knows the device. */
export const hasPushService: boolean = Platform.OS === 'android';

/** Null also where the app was built without a Firebase project. */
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
