/** The app as it is, with its stores within reach: benches fill them and open screens. */
import '@/entry.web';

// Looked up when called: the app loads its modules in its own order.
const stores = () => ({
  chats: require('@/state/chats') as typeof import('@/state/chats'),
  database: require('@/state/db/account-db') as typeof import('@/state/db/account-db'),
  devices:
    require('@/services/e2ee/device-session') as typeof import('@/services/e2ee/device-session'),
  files: require('@/services/media/file-cache') as typeof import('@/services/media/file-cache'),
  groups: require('@/state/groups') as typeof import('@/state/groups'),
  images: require('@/services/media/image-cache') as typeof import('@/services/media/image-cache'),
  router: (require('expo-router') as typeof import('expo-router')).router,
});

export type Stores = ReturnType<typeof stores>;

declare global {
  var appStores: typeof stores;
}

globalThis.appStores = stores;
