import { createHash } from 'node:crypto';
import type { Call } from '../../http.ts';
import { FRESHNESS } from '../../verify.ts';

/**
 * The app repeats a signed request if the answer was lost. It then gets the same answer, and the
 * work isn't done a second time.
 */
export function createRepeats(now: () => number) {
  const answers = new Map<string, { at: number; reply: unknown }>();

  function forgetStale(): void {
    for (const [request, { at }] of answers) {
      // An answer is kept as long as its request can be repeated: the signature is accepted from
      // `FRESHNESS` before its time until `FRESHNESS` after it.
      if (now() - at < 2 * FRESHNESS) return;
      answers.delete(request);
    }
  }

  return <Request, Reply>(handler: (request: Request) => Reply) =>
    (request: Request, { body }: Pick<Call, 'body'>): Reply => {
      forgetStale();
      const key = createHash('sha256').update(body).digest('hex');
      const known = answers.get(key);
      if (known) return known.reply as Reply;
      const reply = handler(request);
      answers.set(key, { at: now(), reply });
      return reply;
    };
}
