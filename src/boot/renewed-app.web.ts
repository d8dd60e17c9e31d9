import { t } from '@/i18n/i18n';
import { pause } from '@/lib/wait';
import { showAlert } from '@/platform/alert';
import { attention } from '@/platform/attention';
import { currentCallState } from '@/services/call/device-store/call-store';
import { conferenceState } from '@/services/conference/conference-store';

const LOOK_MS = 30 * 60_000;
/**
 * How long the app waits before it asks the user again to reload the page. If it needs a file that
 * the server no longer has, it asks at once.
 */
const PUT_OFF_MS = 24 * 60 * 60_000;

let isAsking = false;

/**
 * Checks regularly whether the app was updated after this page was opened, and then asks the user
 * to reload. Otherwise they might notice it only when a call comes in and can't be answered.
 */
export async function watchForRenewal(): Promise<never> {
  for (;;) {
    await pause(LOOK_MS);
    // Asks to reload only while the user looks at the page. Otherwise the open question would cover
    // the next call.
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

/**
 * Whether the app was updated after this page was opened. Each update removes the old files, so the
 * page's own script is then gone.
 */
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
