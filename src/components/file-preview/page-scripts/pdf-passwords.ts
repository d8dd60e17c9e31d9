// The library asks for a password, the app answers with one that the user typed or that it remembers.
import { post } from './page';

type Give = (password: string) => void;

const WRONG = 2;

export function createPasswords() {
  let pending: { request: number; give: Give } | undefined;
  let lastRequest = 0;
  /** What the app gave last, until its other form was tried too. */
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
      // Some programs lock with the bytes of the text, which the library takes one by one.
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
