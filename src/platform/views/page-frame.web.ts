import type { PageWebViewProps } from './web-view';

/**
 * What the frame begins with: a channel that belongs to this very document, so that whatever may take
 * its place hears nothing from the app. The page comes through it first, and then scripts to run. In
 * `srcdoc` a large page would take a second longer.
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

/** That of the channel, and that of the page. */
const OWN_LOADS = 2;

interface PageFrameOptions {
  label: string | undefined;
  handlers: Pick<PageWebViewProps, 'onMessage' | 'onFailure'>;
}

/**
 * Shows a page in a frame without an origin, so that it reaches nothing of the app. The app's own
 * policy forbids frames with an address: otherwise a script could take what it knows to a server, by
 * going there.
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
    // Keys scroll it at once, unless somebody is writing.
    if (label && !(document.activeElement instanceof HTMLInputElement)) frame.focus();
  }

  let loads = 0;
  frame.onload = () => {
    loads += 1;
    if (loads > OWN_LOADS) onFailure('load', 'The page has gone elsewhere');
  };

  const life = new AbortController();
  const { signal } = life;
  // A drag that began beside the frame goes on above it, and is the app's.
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

/** The app hears no keys while somebody reads in the frame. */
const pressEscape = (): boolean =>
  document.dispatchEvent(new KeyboardEvent('keyup', { key: 'Escape' }));
