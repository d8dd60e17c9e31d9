import * as accounts from '@/state/accounts';
import { loadCachedNotifyPrefs } from '@/state/notify-prefs';
import { createPushDiagnostics } from './create-push-diagnostics';

export const pushDiagnostics = createPushDiagnostics({ accounts, loadCachedNotifyPrefs });
