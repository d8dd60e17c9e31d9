import { test } from './kit.ts';

test('without an identity, prover and relay can be checked, and the log reaches its server', async ({
  openPhone,
}) => {
  const phone = await openPhone('phone', '/prove-debug');
  await phone.press('① 查 /healthz');
  await phone.see('/healthz [200]');
  await phone.signIn('② Google 登录（带 nonce）并出证明', 'somebody@example.com');
  await phone.see('prove 成功');

  const isTaken = phone.page.waitForResponse(
    (reply) => reply.url().endsWith('/v1/logs') && reply.status() === 202,
  );
  await phone.page.goto('/waku-check');
  await phone.see('★ recv 26B');
  // Whoever chooses another tab leaves the app.
  await phone.page.evaluate(() => {
    Object.defineProperty(document, 'hidden', { value: true });
    document.dispatchEvent(new Event('visibilitychange'));
  });
  await isTaken;
});
