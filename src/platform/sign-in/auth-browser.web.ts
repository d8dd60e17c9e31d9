import { CodedError } from '@/lib/errors';
import type * as Phones from './auth-browser';

/** Holds the return address of the sign-in that is under way. */
const PENDING = 'sign-in.return-url';
/** Sign-in pages may cut the tie between the two windows, but not this one. */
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

    // A page that cut the tie looks closed too, but then the focus isn't here. An answer may still
    // be on its way when the window closes, so one look isn't enough.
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
  // Only where the browser keeps the window open.
  setTimeout(() => location.replace('/'), 2 * LOOK_MS);
  return true;
};

function pendingReturnUrl(): string | null {
  try {
    return localStorage.getItem(PENDING);
  } catch {
    // This site may keep nothing, which the start tells.
    return null;
  }
}
