import { NOBODY } from '@/lib/received-values';
import * as notifications from '@/platform/push/notifications';
import { identityContext } from '@/state/identity-context';
import { loadCachedNotifyPrefs } from '@/state/notify-prefs';
import { createPushPresenter } from './create-presenter';

export const pushPresenter = createPushPresenter({
  notifications,
  notifyPrefs: () => loadCachedNotifyPrefs(identityContext.currentIdentity() ?? NOBODY),
});
