import { messageOf } from '@/lib/errors';

type Convert = (text: string) => string;

let simplify: Convert | undefined;
let converter: Promise<Convert> | undefined;

/** Whether the text contains a character that only exists in traditional Chinese. */
export async function isTraditional(text: string): Promise<boolean> {
  simplify ??= (await import('opencc-js/t2cn')).Converter({ from: 't', to: 'cn' });
  return simplify(text) !== text;
}

/**
 * Converts simplified to traditional Chinese, because the translator on the device only writes
 * simplified. The large dictionary is loaded at the first use. If that fails, texts stay as they
 * are.
 */
export async function toTraditional(text: string): Promise<string> {
  converter ??= import('opencc-js/cn2t')
    .then(({ Converter }) => Converter({ from: 'cn', to: 't' }))
    .catch((error) => {
      console.warn('[translate] OpenCC 加载失败,繁体译文保持简体:', messageOf(error));
      return (simplified) => simplified;
    });
  return (await converter)(text);
}
