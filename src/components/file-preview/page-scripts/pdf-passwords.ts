// Passes password requests from the PDF library to the app, which answers with a password that it
// remembers or that the user types.
import { post } from './page';

type Give = (password: string) => void;

const WRONG = 2;

export function createPasswords() {
  let pending: { request: number; give: Give } | undefined;
  let lastRequest = 0;
  /**
   * The last password from the app. If it is wrong, its UTF-8 bytes are tried, too, because some
   * programs encrypt with them.
   */
  let given = '';

  Object.assign(globalThis, {
    previewPassword({ request, password }: { request: unknown; password: unknown }) {
      if (!pending || request !== pending.request || typeof password !== 'string') return;
      const { give } = pending;
      pending = undefined;
      given = password;
      give(password);
    },
  });

  return {
    ask(give: Give, reason: number): void {
      // Some programs encrypt with the password's UTF-8 bytes. The library expects these as one
      // character for each byte.
      const bytes = String.fromCharCode(...new TextEncoder().encode(given));
      const isOther = bytes !== given;
      given = '';
      if (reason === WRONG && isOther) {
        give(bytes);
      } else {
        lastRequest += 1;
        pending = { request: lastRequest, give };
        post({ type: 'password', request: lastRequest, reason });
      }
    },

    forget(): void {
      pending = undefined;
      given = '';
    },
  };
}
