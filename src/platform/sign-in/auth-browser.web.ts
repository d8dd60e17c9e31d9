import { CodedError } from '@/lib/errors';
import type * as Phones from './auth-browser';

/** The storage key of the return address while a sign-in is in progress. */
const PENDING = 'sign-in.return-url';
/** Sign-in pages can disable `window.opener`, but not this channel. */
const CHANNEL = 'sign-in';

const LOOK_MS = 500;

export const openAuthBrowser: typeof Phones.openAuthBrowser = (url, returnUrl) =>
  new Promise((resolve, reject) => {
    const page = window.open(url, '_blank', 'popup,width=500,height=650');
    if (!page) {
      reject(new CodedError('ERR_POPUP_BLOCKED', '浏览器没有打开登录页面，请允许弹出窗口后重试'));
      return;
    }
    localStorage.setItem(PENDING, returnUrl);
    const channel = new BroadcastChannel(CHANNEL);
    channel.onmessage = ({ data }) => {
      if (String(data).startsWith(returnUrl)) end({ type: 'success', url: data });
    };

    // A sign-in page may cut the link to its window, which then seems closed. So the window counts
    // as closed only if this page has the focus, and only at the second look, because the result
    // may arrive a little later.
    let looksClosed = 0;
    const timer = setInterval(() => {
      looksClosed = page.closed && document.hasFocus() ? looksClosed + 1 : 0;
      if (looksClosed > 1) end({ type: 'dismiss' });
    }, LOOK_MS);

    function end(answer: Phones.AuthBrowserAnswer): void {
      clearInterval(timer);
      channel.close();
      localStorage.removeItem(PENDING);
      page?.close();
      resolve(answer);
    }
  });

export const completePendingSignIn: typeof Phones.completePendingSignIn = () => {
  const returnUrl = pendingReturnUrl();
  if (!returnUrl || !location.href.startsWith(returnUrl)) return false;

  const channel = new BroadcastChannel(CHANNEL);
  channel.postMessage(location.href);
  channel.close();
  window.close();
  // If the browser doesn't let this window close itself, the window shows the app instead.
  setTimeout(() => location.replace('/'), 2 * LOOK_MS);
  return true;
};

function pendingReturnUrl(): string | null {
  try {
    return localStorage.getItem(PENDING);
  } catch {
    // The browser allows this site no storage. The app's start reports this to the user.
    return null;
  }
}
