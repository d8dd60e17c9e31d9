import { reloadAppAsync } from 'expo';
import { getCalendars } from 'expo-localization';
import { serverTimeNow } from '@/core/server-time';
import { logFailure } from '@/lib/errors';
import { appState } from '@/platform/app-state';

/** Whoever is back sooner may be in the middle of a text, a sign-in or a payment. */
const GLANCE_MS = 300_000;

const timeZone = () => getCalendars()[0]?.timeZone;

const startedIn = timeZone();

/**
 * Phones' engine reads the time zone only when it starts. Whoever has travelled would read all times
 * as those of home, for days, so the app begins anew, as after the system has ended it.
 */
async function followTimeZone(): Promise<void> {
  if (timeZone() === startedIn) return;
  const [{ readViewSources }, { deriveLocalCallView }, { isCallActive }] = await Promise.all([
    import('@/services/call/signals/local-call-view-sources'),
    import('@/services/call/view/local-call-view'),
    import('@/services/call/view/call-view-rules'),
  ]);
  // Then the next return has to do.
  if (isCallActive(deriveLocalCallView(readViewSources(), serverTimeNow()))) return;
  await reloadAppAsync('time zone');
}

/** A push may have started the app long before its first screen. */
let leftAt = appState.current === 'active' ? 0 : serverTimeNow();

appState.subscribe((state) => {
  const awayMs = state === 'active' && leftAt ? serverTimeNow() - leftAt : 0;
  leftAt = state === 'active' ? 0 : leftAt || serverTimeNow();
  if (awayMs < GLANCE_MS) return;
  followTimeZone().catch(logFailure('[boot] time zone not followed:'));
});
