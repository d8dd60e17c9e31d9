import { expect, test } from 'vitest';

test('a woken page starts anew, and connects to nothing until then', async () => {
  const frame = document.createElement('iframe');
  const loaded = () => new Promise((done) => frame.addEventListener('load', done, { once: true }));
  const connect = () => {
    const request = new (frame.contentDocument?.defaultView ?? window).XMLHttpRequest();
    request.open('GET', location.href, false);
    request.send();
  };
  const file = new URL('./wake-anew.web.ts', import.meta.url);
  frame.srcdoc = `<script type="module" src="${file}"></script>`;
  document.body.append(frame);
  await loaded();
  connect();

  frame.contentWindow?.dispatchEvent(new PageTransitionEvent('pageshow', { persisted: true }));
  expect(connect).toThrow();
  await loaded();
  connect();
});
