import { reloadAppAsync } from 'expo';
import { getCalendars } from 'expo-localization';
import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { appState } from '@/platform/app-state';

/**
 * The app restarts if the user returns to it in another time zone, but not after a shorter absence
 * than this: they may be in the middle of a text, a sign-in or a payment.
 */
const GLANCE_MS = 300_000;

const timeZone = () => getCalendars()[0]?.timeZone;

const startedIn = timeZone();

/**
 * Restarts the app after a change of the time zone. Phones' script engine reads the time zone only
 * at its start, so travellers would see all times in that of their home.
 */
async function followTimeZone(): Promise<void> {
  if (timeZone() === startedIn) return;
  const [{ readViewSources }, { deriveLocalCallView }, { isCallActive }] = await Promise.all([
    import('@/services/call/signals/local-call-view-sources'),
    import('@/services/call/view/local-call-view'),
    import('@/services/call/view/call-view-rules'),
  ]);
  // A restart would end the call. The time zone is checked again after the user's next absence of
  // at least `GLANCE_MS`.
  if (isCallActive(deriveLocalCallView(readViewSources(), serverTimeNow()))) return;
  await reloadAppAsync('time zone');
}

/** Since when the app hasn't been in front. 0 while it is. */
let leftAt = appState.current === 'active' ? 0 : serverTimeNow();

appState.subscribe((state) => {
  const awayMs = state === 'active' && leftAt ? serverTimeNow() - leftAt : 0;
  leftAt = state === 'active' ? 0 : leftAt || serverTimeNow();
  if (awayMs < GLANCE_MS) return;
  followTimeZone().catch(logFailure('[boot] time zone not followed:'));
});
