import ts from '/work/main/node_modules/typescript/lib/typescript.js';
import { readFileSync, globSync } from 'node:fs';
const en = (await import('/work/main/src/i18n/catalogs/en.ts')).default as Record<string,string>;
const extra = (await import('/work/main/src/i18n/extra-entries.ts')).EXTRA_ENTRIES.en as Record<string,string>;
const root='/work/main/';
const dirs = process.argv.slice(2);
for (const d of dirs) for (const f of globSync(`${root}src/${d}/**/*.{ts,tsx}`).sort()) {
  if (/\.test\.|\/catalogs\/|locale-names|extra-entries|notices\.ts/.test(f)) continue;
  const sf = ts.createSourceFile(f, readFileSync(f,'utf8'), ts.ScriptTarget.Latest, true, f.endsWith('x')?ts.ScriptKind.TSX:ts.ScriptKind.TS);
  const visit=(n:any)=>{
    if (ts.isCallExpression(n)) { const c=n.expression.getText(); if (/^(console\.|logFailure|log\w*$|note$|trace)/.test(c)) return; }
    let text:string|undefined;
    if (ts.isStringLiteral(n)||ts.isNoSubstitutionTemplateLiteral(n)||n.kind===ts.SyntaxKind.TemplateHead||n.kind===ts.SyntaxKind.TemplateMiddle||n.kind===ts.SyntaxKind.TemplateTail) text=n.text;
    if (ts.isJsxText(n)) text=n.text.trim().replace(/\s*\n\s*/g,' ');
    if (text && /[\u4e00-\u9fff]/.test(text) && !(text in en) && !(text in extra)) console.log(f.replace(root+'src/',''), JSON.stringify(text));
    ts.forEachChild(n,visit);
  };
  visit(sf);
}
