/**
 * Bundles the scripts of the pages that show documents. These pages can't load anything, so each
 * script contains its libraries and their data. `npm install` runs this file; run it again after a
 * change to the scripts.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build, type Plugin } from 'esbuild';
import { escapeScriptText } from '../src/components/file-preview/pages/page-text.ts';

const SOURCE = fileURLToPath(new URL('../src', import.meta.url));
const PREVIEW = join(SOURCE, 'components/file-preview');
const OUTPUT = join(PREVIEW, 'page-libraries');
/** Lists all files in the scripts. The web build looks up the licences of their packages. */
const SOURCES = 'sources.json';

const SCRIPTS: Record<string, { entry: string; globalName?: string }> = {
  pdf: { entry: 'page-scripts/pdf.ts' },
  word: { entry: 'page-scripts/word.ts' },
  slides: { entry: 'page-scripts/slides.ts' },
  workbook: { entry: 'page-scripts/workbook.ts' },
  text: { entry: 'page-scripts/text.ts' },
  'doc-converter': { entry: 'legacy-converter/doc.ts', globalName: 'LegacyConverter' },
  'ppt-converter': { entry: 'legacy-converter/ppt.ts', globalName: 'LegacyConverter' },
  'office-engine': { entry: 'office-engine/worker.ts' },
};

// The fonts that are bundled with the PDF preview. In place of the other standard fonts of PDFs, it
// uses the system's fonts.
const PDF_FONTS = ['FoxitSymbol.pfb', 'FoxitDingbats.pfb'];
const PDF_DECODER_IMPORT = /await import\([^`)]*`\$\{WasmImage\.#wasmUrl\}[^`]*`\)/;

const { resolve } = createRequire(import.meta.url);
const folderOf = (name: string) => dirname(resolve(`${name}/package.json`));

const insidePage: Plugin = {
  name: 'inside-page',
  setup(bundler) {
    bundler.onLoad({ filter: /pdf\.worker\.mjs$/ }, ({ path }) => ({
      contents: withBundledDecoders(readFileSync(path, 'utf8')),
      resolveDir: dirname(path),
    }));
    // The packages' main files would add React, charts and a worker, which the page can't start.
    bundler.onResolve({ filter: /react-docx\/parser$/ }, () => ({
      path: distFile('@extend-ai/react-docx', 'function parse_docx_wasm'),
    }));
    bundler.onResolve({ filter: /react-pptx\/parser$/ }, () => ({
      path: distFile('@extend-ai/react-pptx', 'parsePresentation as parse_presentation'),
    }));
  },
};

mkdirSync(OUTPUT, { recursive: true });
// Deletes only files that this script no longer makes. The others are overwritten, because bundlers
// and compilers may be watching them.
for (const file of readdirSync(OUTPUT))
  if (file !== SOURCES && !(file.replace(/\..*/, '') in SCRIPTS)) rmSync(join(OUTPUT, file));
const sources = await Promise.all(
  Object.entries(SCRIPTS).map(async ([name, { entry, globalName }]) => {
    const { metafile, outputFiles } = await build({
      entryPoints: [join(PREVIEW, entry)],
      globalName,
      alias: { '@': SOURCE },
      bundle: true,
      minify: true,
      format: 'iife',
      target: ['chrome100', 'safari16.4'],
      loader: { '.wasm': 'binary' },
      define: {
        'import.meta.url': '"about:blank"',
        PDF_FILES: name === 'pdf' ? JSON.stringify(pdfFiles()) : '{}',
      },
      external: ['node:*'],
      plugins: [insidePage],
      metafile: true,
      write: false,
    });
    const text = escapeScriptText(outputFiles[0]?.text ?? '');
    writeFileSync(join(OUTPUT, `${name}.js`), `export default ${JSON.stringify(text)};\n`);
    writeFileSync(
      join(OUTPUT, `${name}.d.ts`),
      'declare const script: string;\nexport default script;\n',
    );
    return Object.keys(metafile.inputs);
  }),
);
writeFileSync(join(OUTPUT, SOURCES), JSON.stringify(sources.flat()));

function pdfFiles() {
  const folder = folderOf('pdfjs-dist');
  const base64 = (...path: string[]) => readFileSync(join(folder, ...path), 'base64');
  const maps = readdirSync(join(folder, 'cmaps')).filter((name) => name.endsWith('.bcmap'));
  return Object.fromEntries([
    ...maps.map((name) => [name, base64('cmaps', name)]),
    ...PDF_FONTS.map((name) => [name, base64('standard_fonts', name)]),
  ]);
}

/**
 * The PDF library would load its decoders for scanned documents by URL, which the app's preview
 * page can't do. So they are bundled.
 */
function withBundledDecoders(source: string) {
  if (!PDF_DECODER_IMPORT.test(source)) throw new Error('pdfjs-dist loads its decoders otherwise');
  return source.replace(
    PDF_DECODER_IMPORT,
    `await (this._noWasmFilename.startsWith('jbig2')
      ? import('../../wasm/jbig2_nowasm_fallback.js')
      : import('../../wasm/openjpeg_nowasm_fallback.js'))`,
  );
}

/** Finds a file of a package by its content, because its name changes with every release. */
function distFile(packageName: string, marker: string) {
  const folder = join(folderOf(packageName), 'dist');
  const found = readdirSync(folder)
    .filter((name) => name.endsWith('.js'))
    .map((name) => join(folder, name))
    .find((path) => readFileSync(path, 'utf8').includes(marker));
  if (!found) throw new Error(`No file of ${packageName} holds "${marker}"`);
  return found;
}
