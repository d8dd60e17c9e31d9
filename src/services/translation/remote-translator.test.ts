import { bytesToHex } from '@noble/hashes/utils.js';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { configureBuild } from '@/core/build-config';
import { signGrant } from '@/services/crypto/account-keys';
import { type LocalNetwork, startLocalNetwork } from '../../../localnet/network';
import { registerPhone } from '../../../localnet/test-phone';
import { createRemoteTranslator } from './remote-translator';
import { signedTranslateRequest } from './translate-request';

const hello = { text: 'Hello!', src: 'en', tgt: 'de' };

let network: LocalNetwork;
let session: Parameters<typeof signedTranslateRequest>[2];
const translate = createRemoteTranslator({ requireSession: async () => session as never });

beforeAll(async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  network = await startLocalNetwork();
  configureBuild(network.config);
  const { signer, accountIk, didText } = await registerPhone(network, 'ann@example.com');
  const signerPub = bytesToHex(signer.publicKey);
  const grant = signGrant(accountIk, signerPub, didText);
  session = { signerSk: bytesToHex(signer.secretKey), signerPub, grant };
});
afterAll(() => network.stop());

test('both servers translate what they know, and mark the rest', async () => {
  expect(await translate('pralwen', hello)).toEqual({ translation: 'Hallo' });
  const unknown = { text: 'Il pleut des cordes', src: 'auto', tgt: 'de' };
  expect(await translate('thirdparty', unknown)).toEqual({
    translation: '[fr → de] Il pleut des cordes',
    detectedLang: 'fr',
  });
});

test.each([
  ['another language', { ...hello, tgt: 'nl' }, 'ERR_TRANSLATE_LANG'],
  ['a text that is too long', { ...hello, text: 'a'.repeat(5001) }, 'ERR_TRANSLATE_TOO_LONG'],
  ['an unknown language', { ...hello, src: 'auto' }, 'ERR_TRANSLATE_LANG'],
])('the own server refuses %s', async (_, job, code) => {
  await expect(translate('pralwen', job)).rejects.toMatchObject({ code });
});

test('a request counts once, and only as it was signed', async () => {
  const ask = async (request: object): Promise<unknown> => {
    const url = `${network.config.TRANSLATE_BASE_URL}/v1/translate`;
    const reply = await fetch(url, { method: 'POST', body: JSON.stringify(request) });
    return reply.status === 200 ? 'translated' : { status: reply.status, ...(await reply.json()) };
  };
  const refused = { status: 401, code: 'ERR_UNAUTHORIZED' };
  const sign = (ts = Date.now()) => signedTranslateRequest('pralwen', hello, session, ts);
  const request = sign();
  expect(await ask({ ...request, body: { ...request.body, text: 'Bye' } })).toEqual(refused);
  expect(await ask(request)).toBe('translated');
  expect(await ask(request)).toEqual(refused);
  expect(await ask(sign(Date.now() - 61_000))).toEqual(refused);
  expect(await ask(signedTranslateRequest('thirdparty', hello, session, Date.now()))).toEqual(
    refused,
  );
});

test('says why nothing came', async () => {
  const reply = vi.fn<typeof fetch>();
  vi.stubGlobal('fetch', reply);
  for (const [answer, expected] of [
    [
      new Response('{"code":"ERR_QUOTA_EXCEEDED"}', { status: 413 }),
      { code: 'ERR_TRANSLATE_QUOTA' },
    ],
    [new Response('busy', { status: 502 }), { code: 'ERR_TRANSLATE_UPSTREAM', status: 502 }],
    [new Response('Hello!', { status: 400 }), { message: '翻译请求参数不合法' }],
    [Response.json({ body: { translation: '' } }), { code: 'ERR_SERVER' }],
    [Response.json({ body: { translation: '\0\0' } }), { code: 'ERR_SERVER' }],
    [Response.json({ body: { translation: 'a'.repeat(9999) } }), { code: 'ERR_SERVER' }],
    [new Response('<html>'), { code: 'ERR_SERVER' }],
    [new TypeError('refused'), { code: 'ERR_NETWORK', message: '翻译服务不可达' }],
  ] as const) {
    reply.mockImplementationOnce(async () => {
      if (answer instanceof Error) throw answer;
      return answer;
    });
    await expect(translate('pralwen', hello)).rejects.toMatchObject(expected);
  }
  vi.unstubAllGlobals();
  configureBuild({ TRANSLATE_BASE_URL: '' });
  await expect(translate('pralwen', hello)).rejects.toThrow('翻译服务地址未配置(pralwen)');
});

test('signs as servers always knew it', () => {
  // A well-known pair of Ed25519 keys for tests.
  const signerSk = '9d61b19deffd5a60ba844af492ec2cc44449c5697b326919703bac031cae7f60';
  const signerPub = 'd75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a';
  const did = 'did:zq:00112233445566778899aabbccddeeff';
  const grant = { signerPub, did, sigAcctIK: 'ff'.repeat(64) };
  const job = { text: 'hello', src: 'en', tgt: 'zh-Hans' };
  const nonce = Uint8Array.from({ length: 16 }, (_, index) => index);
  const sign = (kind: 'pralwen' | 'thirdparty') =>
    signedTranslateRequest(kind, job, { signerSk, signerPub, grant }, 1_700_000_000_000, nonce);

  expect(sign('pralwen')).toEqual({
    grant: {
      signer_pub: '11qYAYKxCrfVS_7TyWQHOg7hcvPapiMlrwIaaPcHURo',
      did,
      sig_acctIK: `${'_'.repeat(85)}w`,
    },
    sig_signer:
      '9GQ_7UyJx6FfzLyO3uFvfVxyChPUtmhApK5DgvOZ8fAWleNHuggps3r0s_OWHW84DYQ7d_sFromnPG_NnvD4AA',
    ts: 1_700_000_000_000,
    nonce: 'AAECAwQFBgcICQoLDA0ODw',
    body: { text: 'hello', src_lang: 'en', tgt_lang: 'zh-Hans' },
  });
  expect(sign('thirdparty').sig_signer).toBe(
    'It4PAbOXiI-aPrLu24i2EAg1VO-SOICxQw2iYUOrDy1gcUcq8pXhM0kIYyxd6kqS1bwzcAfKIbuEiXaG2cjTBw',
  );
});
