/**
 * The app's own translation server, and the proxy to others. Neither really translates: they know a
 * few phrases, and mark any other text as untranslated.
 */

import { randomUUID } from 'node:crypto';
import { detect } from 'tinyld';
import { isSupported, toProductLang } from '@/services/translation/language-support';
import type { RemoteService } from '@/services/translation/translate-request';
import { translation, translationProxy } from '../contract/services.ts';
import { jsonServer, type Server } from '../http.ts';
import { createNonces } from '../nonces.ts';
import { translate } from '../phrase-book.ts';
import { Refusal } from '../refusal.ts';
import type { Known } from '../verify.ts';

/**
 * The longest text, in characters, that each service accepts: the app's own translation server, and
 * the proxy to other translation services.
 */
const LONGEST_TEXT = { pralwen: 5_000, thirdparty: 50_000 };

export function translationServer(kind: RemoteService, known: Known): Server {
  const nonces = createNonces(known.now);
  const endpoints = kind === 'pralwen' ? translation : translationProxy;

  const server = jsonServer(
    endpoints,
    {
      '/v1/translate'({ nonce, body: { text, src_lang, tgt_lang } }) {
        if (!nonces.use(nonce)) throw new Refusal(401, 'ERR_UNAUTHORIZED', 'it came before');
        if (!isSupported(kind, src_lang) || !isSupported(kind, tgt_lang) || tgt_lang === 'auto') {
          throw new Refusal(400, 'ERR_UNSUPPORTED_LANG', `from ${src_lang} to ${tgt_lang}`);
        }
        if (text.length > LONGEST_TEXT[kind]) {
          throw new Refusal(413, 'ERR_TOO_LARGE', 'the text is too long');
        }
        const isOpen = src_lang === 'auto';
        const from = isOpen ? toProductLang(detect(text) || 'en') : src_lang;
        return {
          body: {
            translation: translate(text, from, tgt_lang),
            ...{ src_lang, tgt_lang },
            ...(isOpen && { detected_lang: from }),
          },
          [kind === 'pralwen' ? 'model' : 'provider']: 'phrase-book',
          request_id: randomUUID(),
        };
      },
    },
    known,
  );

  return {
    /**
     * Errors have another format than on other servers, and hide what is wrong with a signature.
     */
    answer(call) {
      try {
        return server.answer(call);
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        const { status, code } = error;
        return { status, body: { code: status === 401 ? 'ERR_UNAUTHORIZED' : code } };
      }
    },
  };
}
