import type { PageWebViewProps } from './web-view';

/**
 * The frame's first document. It opens a channel, over which the app sends first the page's content
 * and then scripts to run. If the page navigates away, the new page has no channel to the app. If
 * `srcdoc` held the page itself, a large one would take a second longer to load.
 */
const CHANNEL = `<script>
{
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = async ({ data }) => {
    if (data instanceof Blob) {
      const page = await data.text();
      document.open();
      document.write(page);
      document.close();
      addEventListener('keyup', ({ key }) => { if (key === 'Escape') port1.postMessage(null); });
      // Otherwise some browsers would open what is dropped here in place of the app.
      addEventListener('dragover', (event) => {
        event.preventDefault();
        event.dataTransfer.dropEffect = 'none';
      });
    } else {
      const script = document.createElement('script');
      // A page may let only its own scripts run, which it marks.
      script.nonce = document.querySelector('script')?.nonce ?? '';
      script.textContent = data;
      document.documentElement.append(script);
      script.remove();
    }
  };
  parent.postMessage('page', '*', [port2]);
  globalThis.ReactNativeWebView = { postMessage: (text) => port1.postMessage(text) };
}
</script>`;

/**
 * The frame first loads a document that connects it with the app, and then the page. Any further
 * load means that the page has navigated away.
 */
const OWN_LOADS = 2;

interface PageFrameOptions {
  label: string | undefined;
  handlers: Pick<PageWebViewProps, 'onMessage' | 'onFailure'>;
}

/**
 * Shows a page in a frame without an origin, so that it can't access the app's data. The frame has
 * no address, because the app's security policy allows only that of a wallet service. Otherwise a
 * script could navigate to any server and send data in the address.
 */
export function openPageFrame(
  place: HTMLElement,
  page: Blob,
  { label, handlers: { onMessage, onFailure } }: PageFrameOptions,
) {
  const frame = document.createElement('iframe');
  frame.setAttribute('sandbox', 'allow-scripts');
  frame.referrerPolicy = 'no-referrer';
  if (label) frame.ariaLabel = label;
  frame.tabIndex = label ? 0 : -1;
  frame.srcdoc = CHANNEL;
  Object.assign(frame.style, { border: 0, display: 'block', height: '100%', width: '100%' });

  let port: MessagePort | undefined;
  function takePort({ source, ports }: MessageEvent): void {
    if (port || source !== frame.contentWindow) return;
    [port] = ports;
    if (!port) return;
    port.onmessage = ({ data }) => (data === null ? pressEscape() : onMessage(String(data)));
    port.postMessage(page);
    // Gives the page the focus, so that keys scroll it, unless the user is typing.
    if (label && !(document.activeElement instanceof HTMLInputElement)) frame.focus();
  }

  let loads = 0;
  frame.onload = () => {
    loads += 1;
    if (loads > OWN_LOADS) onFailure('load', 'The page has gone elsewhere');
  };

  const life = new AbortController();
  const { signal } = life;
  // A drag that began outside of the frame belongs to the app, even if it moves over the frame.
  const letThrough = (pointerEvents: 'none' | 'auto') => () => {
    frame.style.pointerEvents = pointerEvents;
  };
  addEventListener('pointerdown', letThrough('none'), { capture: true, signal });
  addEventListener('pointerup', letThrough('auto'), { capture: true, signal });
  addEventListener('pointercancel', letThrough('auto'), { capture: true, signal });

  function close(): void {
    life.abort();
    port?.close();
    frame.remove();
  }

  addEventListener('message', takePort, { signal });
  place.append(frame);
  return { run: (script: string): void => port?.postMessage(script), close };
}

/**
 * Passes on an Escape that the frame has reported, because the app gets no key events while the
 * frame has the focus.
 */
const pressEscape = (): boolean =>
  document.dispatchEvent(new KeyboardEvent('keyup', { key: 'Escape' }));
