/**
 * The first script of each document page. It reports that the page runs, and later its first
 * failure.
 */
export const PREVIEW_WEB_BOOTSTRAP = `{
  const post = (message) => window.ReactNativeWebView.postMessage(JSON.stringify(message));
  let reported = false;
  globalThis.reportPreviewError = () => {
    if (reported) return;
    reported = true;
    post({ type: 'error', message: 'PREVIEW_SCRIPT_FAILED' });
  };
  addEventListener('error', reportPreviewError);
  addEventListener('unhandledrejection', reportPreviewError);
  post({ type: 'boot' });
}`;
