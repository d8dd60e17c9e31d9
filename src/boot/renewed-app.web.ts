import { t } from '@/i18n/i18n';
import { pause } from '@/lib/wait';
import { showAlert } from '@/platform/alert';
import { attention } from '@/platform/attention';
import { currentCallState } from '@/services/call/store/call-store';
import { conferenceState } from '@/services/conference/conference-store';

const LOOK_MS = 30 * 60_000;
/** Whoever puts it off isn't asked again before the next day, unless something is missing. */
const PUT_OFF_MS = 24 * 60 * 60_000;

let isAsking = false;

/**
 * Asks by itself whether the app was renewed since this page was opened. Else a call that rings would be
 * the first to find out, and couldn't be taken.
 */
export async function watchForRenewal(): Promise<never> {
  for (;;) {
    await pause(LOOK_MS);
    // A question that nobody has seen yet would cover the next call.
    await untilSomebodyIsHere();
    const isOld = await isPageOld();
    const isTalking = currentCallState().phase !== 'idle' || conferenceState().meetingId !== '';
    if (isTalking || !isOld) continue;
    void askToReload();
    await pause(PUT_OFF_MS);
  }
}

function untilSomebodyIsHere(): Promise<void> {
  return new Promise((resolve) => {
    if (attention.isHere()) return resolve();
    const end = attention.onReturn(() => {
      end();
      resolve();
    });
  });
}

/** The page's own script goes with all other files. */
export async function isPageOld(): Promise<boolean> {
  const own = document.querySelector<HTMLScriptElement>('script[src*="/entry-"]');
  return own !== null && isGone(own.src);
}

export const isGone = (path: string): Promise<boolean> =>
  fetch(path, { method: 'HEAD', cache: 'no-store' }).then(
    ({ status }) => status === 404,
    () => false,
  );

export function askToReload(): Promise<never> {
  if (!isAsking) {
    isAsking = true;
    showAlert(t('应用已更新'), t('请重新加载页面，然后继续。'), [
      { label: t('稍后'), onPress: () => (isAsking = false) },
      { label: t('重新加载'), onPress: () => location.reload() },
    ]);
  }
  return new Promise(() => {});
}
