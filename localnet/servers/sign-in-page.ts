import type { Answer } from '../http.ts';

const NAMES = { google: 'Google', apple: 'Apple' };

/** The sign-in page. Its form posts the typed email address to the page's own URL. */
export const signInPage = (kind: keyof typeof NAMES): Answer => ({
  headers: { 'Content-Type': 'text/html; charset=utf-8' },
  body: `<!doctype html>
<html lang="en">
  <meta charset="utf-8" />
  <meta name="viewport" content="width=device-width, initial-scale=1" />
  <link rel="icon" href="data:," />
  <title>Sign in with ${NAMES[kind]} (local)</title>
  <style>
    * { box-sizing: border-box }
    body { align-items: center; background: #f5f6fa; color: #1d1b26; display: flex;
      font: 16px/1.5 system-ui, sans-serif; justify-content: center; margin: 0; min-height: 100vh }
    form { background: #fff; border-radius: 20px; max-width: 380px; padding: 32px; width: 100% }
    h1 { font-size: 22px; line-height: 1.3; margin: 0 0 8px }
    p { color: #6b6778; font-size: 14px; margin: 0 0 24px }
    label { display: block; font-size: 14px; font-weight: 600; margin-bottom: 6px }
    input, button { border-radius: 12px; font: inherit; height: 48px; padding: 0 14px; width: 100% }
    input { border: 1px solid #c9c5d6 }
    button { background: #483f61; border: 0; color: #fff; cursor: pointer; font-weight: 600;
      margin-top: 16px }
    :focus-visible { outline: 2px solid #483f61; outline-offset: 2px }
  </style>
  <form method="post">
    <h1>Sign in with ${NAMES[kind]}</h1>
    <p>This page belongs to the local network and believes anyone. The same address leads to the
      same account.</p>
    <label for="address">Email address</label>
    <input id="address" name="address" type="email" autocomplete="email" placeholder="you@example.com"
      required autofocus />
    <button>Continue</button>
  </form>
</html>`,
});
