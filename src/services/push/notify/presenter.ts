import { NOBODY } from '@/lib/received-values';
import { identityContext } from '@/state/identity-context';
import { loadCachedNotifyPrefs } from '@/state/notify-prefs';
import { createPushPresenter } from './create-presenter';

export const pushPresenter = createPushPresenter({
  notifyPrefs: () => loadCachedNotifyPrefs(identityContext.currentIdentity() ?? NOBODY),
});
