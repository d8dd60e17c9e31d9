import { test } from 'vitest';
import { execFileSync } from 'node:child_process';
import { isPaired } from './paired-bytes';
const v2 = (b: Uint8Array) => { let s = 0; for (let i = 0; i < b.length; i++) { if (b[i]! < 0x80) continue; s += (b[i-1] ?? 0) >= 0x80 ? 1 : (b[i+1] ?? 0) >= 0x80 ? 0 : -1; } return s >= 0; };
const v3 = (b: Uint8Array) => { let s = 0; for (let i = 0; i < b.length; i++) { if (b[i]! < 0x80) continue; s += (b[i-1] ?? 0) >= 0x80 ? 1 : (b[i+1] ?? 0) >= 0x80 ? 0 : -1; } return s > 0; };
const ENC = { de: 'cp1252', fr: 'cp1252', it: 'cp1252', 'pt-BR': 'cp1252', 'es-419': 'cp1252', tr: 'cp1254', ja: 'cp932', ko: 'cp949', 'zh-Hans': 'gbk', 'zh-Hant': 'big5', ru: 'cp1251', ar: 'cp1256', th: 'cp874' };
test('x', async () => {
  for (const [lang, enc] of Object.entries(ENC)) {
    const m = await import(`../i18n/catalogs/${lang}.ts`); const cat = Object.values(m)[0] as Record<string, unknown>;
    const texts = Object.entries(cat).map(([k, v]) => lang === 'zh-Hans' ? k : v).filter((v): v is string => typeof v === 'string');
    for (const n of [1, 10, 60]) {
      const chunks: string[] = []; for (let i = 0; i < texts.length; i += n) chunks.push(texts.slice(i, i + n).join('\n'));
      const hex = execFileSync('python3', ['-c', 'import sys,json\nfor t in json.load(sys.stdin): print(t.encode(sys.argv[1],"ignore").hex())', enc], { input: JSON.stringify(chunks), maxBuffer: 1e9 }).toString().split('\n');
      const all = hex.map((h) => Uint8Array.from(h.match(/../g) ?? [], (x) => parseInt(x, 16))).filter((b) => b.some((x) => x >= 0x80));
      const pairedWanted = !['cp1252', 'cp1254'].includes(enc);
      const bad = (f: (b: Uint8Array) => boolean) => all.filter((b) => f(b) !== pairedWanted).length;
      console.log('=>', lang, n, 'of', all.length, 'v1', bad(isPaired), 'v2', bad(v2), 'v3', bad(v3));
    }
  }
});
