import type { Did } from '@/lib/did';
import type { Phone } from './browser-phone.ts';
import { test } from './kit.ts';

test('prover and relay can be checked without an identity, and the log goes out with and without one', async ({
  openPhone,
}) => {
  const phone = await openPhone('phone', '/prove-debug');
  await phone.press('① 查 /healthz');
  await phone.see('/healthz [200]');
  await phone.signIn('② Google 登录（带 nonce）并出证明', 'somebody@example.com');
  await phone.see('prove 成功');
  await checkRelay(phone);

  await phone.open('/');
  await checkRelay(phone, await phone.signUp());
});

/**
 * Runs the relay check, then switches to another tab. The log must reach its server at that moment,
 * under the identity that is signed in, if there is one.
 */
async function checkRelay({ page, see, turnToPage }: Phone, did?: Did): Promise<void> {
  const isTaken = page.waitForResponse(
    (reply) =>
      reply.url().endsWith('/v1/logs') &&
      reply.status() === 202 &&
      reply.request().headers()['x-did'] === did,
  );
  await page.goto('/waku-check');
  await see('★ recv 26B');
  await turnToPage(false);
  await isTaken;
}
