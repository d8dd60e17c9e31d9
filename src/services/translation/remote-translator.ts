import { THIRDPARTY_BASE_URL, TRANSLATE_BASE_URL } from '@/core/build-config';
import { serverTimeNow } from '@/core/server-clock';
import { httpPostJson } from '@/services/http/json-client';
import { ServiceError } from '@/services/http/service-error';
import { requireSession } from '@/services/store/signed-request';
import type { LanguageCode } from './language-names';
import {
  type RemoteService,
  signedTranslateRequest,
  type TranslationJob,
} from './translate-request';

const TIMEOUT_MS = 20_000;
/**
 * How many letters of a translation each letter of the text may have. Chinese needs four in some
 * languages. Short texts may grow more.
 */
const MOST_GROWTH = 20;
const SHORT_MOST = 1000;

export interface RemoteTranslation {
  translation: string;
  /** The language that the service identified, if the source language was "auto". */
  detectedLang?: LanguageCode;
}

interface RemoteTranslatorPorts {
  requireSession: typeof requireSession;
}

/**
 * Requests one translation, without retrying. Fails if nobody is signed in, or with a
 * `ServiceError` if the service returns no translation.
 */
export const createRemoteTranslator = (ports: RemoteTranslatorPorts) =>
  async function remoteTranslate(
    kind: RemoteService,
    job: TranslationJob,
  ): Promise<RemoteTranslation> {
    const address = kind === 'pralwen' ? TRANSLATE_BASE_URL : THIRDPARTY_BASE_URL;
    if (!address) throw new ServiceError('ERR_NETWORK', `翻译服务地址未配置(${kind})`);
    const session = await ports.requireSession();
    const request = signedTranslateRequest(kind, job, session, Math.round(serverTimeNow()));
    const options = { timeoutMs: TIMEOUT_MS };
    const reply = await httpPostJson(address, '/v1/translate', request, options).catch((error) => {
      const reason = reasonOf(error);
      console.warn(`[translate] ${kind} → ${reason.status ?? ''} ${reason.code}`);
      throw reason;
    });
    return translationIn(reply, SHORT_MOST + MOST_GROWTH * job.text.length);
  };

function translationIn(reply: unknown, mostLetters: number): RemoteTranslation {
  const { translation, detected_lang } = Object(Object(reply).body) as Record<string, unknown>;
  // Rich messages begin with U+0000. It is removed, so that a server can't turn the user's draft
  // into a rich message.
  const text = typeof translation === 'string' ? translation.replaceAll('\0', '') : '';
  if (text.trim() === '') throw new ServiceError('ERR_SERVER', '翻译服务返回体缺少译文');
  // Everything that a chat shows is also saved, so an endless translation would fill the device.
  if (text.length > mostLetters)
    throw new ServiceError('ERR_SERVER', 'The translation is too long');
  return {
    translation: text,
    ...(typeof detected_lang === 'string' && { detectedLang: detected_lang }),
  };
}

type Reason = readonly [code: string, text: string];

/**
 * Why a translation failed, by the error's code. If that code isn't listed, the reason is found by
 * the HTTP status of the server's reply, or by `undefined` if none came.
 */
const REASONS = new Map<unknown, Reason>([
  ['ERR_UNSUPPORTED_LANG', ['ERR_TRANSLATE_LANG', '该翻译服务不支持这组语种,请换一个语言']],
  ['ERR_CONSENT_REQUIRED', ['ERR_TRANSLATE_CONSENT', '尚未同意将内容发送给第三方翻译']],
  [
    'ERR_QUOTA_EXCEEDED',
    ['ERR_TRANSLATE_QUOTA', '第三方翻译额度已用尽,请稍后再试或改用其它翻译服务'],
  ],
  ['ERR_TIMEOUT', ['ERR_TIMEOUT', '翻译超时']],
  [undefined, ['ERR_NETWORK', '翻译服务不可达']],
  [400, ['ERR_BAD_REQUEST', '翻译请求参数不合法']],
  [
    401,
    [
      'ERR_TRANSLATE_UNAUTHORIZED',
      '翻译服务拒绝了签名/Grant(401 是粗粒度的,依次查:canonical 字节 → Grant 序列化 → 本机时钟 ±60s → DID 是否已注册 → 服务端 NS token)',
    ],
  ],
  [403, ['ERR_TRANSLATE_FORBIDDEN', '翻译服务拒绝']],
  [413, ['ERR_TRANSLATE_TOO_LONG', '文本超过服务端长度上限']],
  [429, ['ERR_RATE_LIMITED', '翻译请求过于频繁']],
  [502, ['ERR_TRANSLATE_UPSTREAM', '上游翻译不可用(502)']],
  [503, ['ERR_TRANSLATE_UNAVAILABLE', '翻译服务暂不可用']],
  [504, ['ERR_TRANSLATE_UPSTREAM', '上游翻译不可用(504)']],
]);

/** Leaves out the server's error text, which may repeat the message and would be logged. */
function reasonOf({ code, status }: Partial<ServiceError>): ServiceError {
  const [known, text] = REASONS.get(code) ??
    REASONS.get(status) ?? ['ERR_SERVER', `翻译服务返回 ${status}`];
  return new ServiceError(known, text, status);
}

export const remoteTranslate = createRemoteTranslator({ requireSession });
