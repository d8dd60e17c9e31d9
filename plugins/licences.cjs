const { readFileSync, readdirSync, statSync } = require('node:fs');
const { join, resolve, sep } = require('node:path');

const ROOT = join(__dirname, '..');
/** `scripts/build-page-scripts.ts` lists here which files are in the scripts of document pages. */
const IN_PAGES = join(ROOT, 'src/components/file-preview/page-libraries/sources.json');

const PACKAGE = /^.*\/node_modules\/(?:@[^/]+\/)?[^/]+/;
/** Also matches files in folders, where some packages keep the licences of others' work. */
const LICENCE =
  /^(?!.*node_modules).*(?:licen[cs]e|copying|notice)(?:[^.]*|.*\.(?:markdown|md|txt))$/i;

/**
 * The build for browsers also writes `licences.txt`: what NOTICE.md says, and the licences of all
 * packages in the app. Phones' builds stay as they are, because Gradle and Xcode would leave out
 * such a file.
 */
exports.withLicences = (config) => {
  const { customSerializer } = config.serializer;
  config.serializer.customSerializer = async (entry, preModules, graph, options) => {
    const bundle = await customSerializer(entry, preModules, graph, options);
    // What the development server asks for has no `artifacts`.
    if (graph.transformOptions.platform !== 'web' || !bundle.artifacts) return bundle;
    try {
      const own = [...preModules.map(({ path }) => path), ...graph.dependencies.keys()];
      const source = licencesOf([...own, ...JSON.parse(readFileSync(IN_PAGES, 'utf8'))]);
      bundle.artifacts.push({ type: 'txt', filename: 'licences.txt', metadata: {}, source });
    } catch (error) {
      console.warn('[licences] not written:', error);
    }
    return bundle;
  };
  return config;
};

function licencesOf(paths) {
  const files = paths.map((path) => resolve(ROOT, path).replaceAll(sep, '/'));
  const folders = new Set(files.flatMap((file) => file.match(PACKAGE) ?? []));
  const texts = [...folders].sort().map((folder) => {
    const { name, version, license } = require(join(folder, 'package.json'));
    const licences = readdirSync(folder, { recursive: true })
      .filter((path) => LICENCE.test(path) && statSync(join(folder, path)).isFile())
      .sort()
      .map((path) => `${path}:\n\n${readFileSync(join(folder, path), 'utf8').trim()}`);
    return [[name, version, license].filter(Boolean).join(' '), ...licences].join('\n\n');
  });
  const notice = readFileSync(join(ROOT, 'NOTICE.md'), 'utf8').trim();
  return [notice, ...new Set(texts)].join(`\n\n${'='.repeat(80)}\n\n`);
}
