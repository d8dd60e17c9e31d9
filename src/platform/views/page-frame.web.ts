import type { PageWebViewProps } from './web-view';

/**
 * Runs ahead of the page's own scripts. The channel belongs to this very document: whatever may take
 * its place in the frame hears nothing from the app.
 */
const CHANNEL = `<script>
{
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = ({ data }) => {
    const script = document.createElement('script');
    script.textContent = data;
    document.documentElement.append(script);
    script.remove();
  };
  parent.postMessage('page', '*', [port2]);
  globalThis.ReactNativeWebView = { postMessage: (text) => port1.postMessage(text) };
}
</script>`;

/**
 * Shows a page in a frame without an origin, so that it reaches nothing of the app. The app's own
 * policy forbids frames with an address: otherwise a script could take what it knows to a server, by
 * going there.
 */
export function openPageFrame(
  place: HTMLElement,
  html: string,
  { onMessage, onFailure }: Pick<PageWebViewProps, 'onMessage' | 'onFailure'>,
) {
  const frame = document.createElement('iframe');
  frame.setAttribute('sandbox', 'allow-scripts');
  frame.referrerPolicy = 'no-referrer';
  frame.srcdoc = CHANNEL + html;
  Object.assign(frame.style, { border: 0, display: 'block', height: '100%', width: '100%' });

  let port: MessagePort | undefined;
  function takePort({ source, ports }: MessageEvent): void {
    if (port || source !== frame.contentWindow) return;
    [port] = ports;
    if (port) port.onmessage = ({ data }) => onMessage(String(data));
  }

  let isLoaded = false;
  frame.onload = () => {
    if (isLoaded) onFailure('load', 'The page has gone elsewhere');
    isLoaded = true;
  };

  function close(): void {
    removeEventListener('message', takePort);
    port?.close();
    frame.remove();
  }

  addEventListener('message', takePort);
  place.append(frame);
  return { run: (script: string): void => port?.postMessage(script), close };
}
