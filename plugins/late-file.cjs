const { join, sep } = require('node:path');

/** The screens that users may see first, besides the layouts. All others are loaded later. */
const FIRST_SCREENS = ['(tabs)/index', '(tabs)/contacts', '(tabs)/mine', 'welcome'];

/**
 * Pickers are in the file of `src/boot/late.ts`, which is loaded before the user needs it. Browsers
 * open a file dialog only right after a click, so a picker can't wait for a download.
 */
const PICKER = /^\/platform\/media\/\w+-picker\./;
const ALONE = /^\/(?:i18n|platform|components\/file-preview\/page-libraries)\//;

/**
 * In the browser, everything that the app's own code loads with `import()`, including most screens,
 * comes as one file: that of `src/boot/late.ts`. Otherwise each such module would be a file, and
 * code that two of them share would be loaded with the first page. Packages, translations, modules
 * in `platform` except pickers, and the scripts of document pages keep files of their own.
 */
exports.withLateFile = (config) => {
  const src = join(config.projectRoot, 'src');
  const late = join(src, 'boot/late.ts');
  const first = FIRST_SCREENS.map((screen) => join(src, 'app', `${screen}.tsx`));

  const { customSerializer } = config.serializer;
  config.serializer.customSerializer = (entry, preModules, graph, options) => {
    const isSplit = options.serializerOptions?.splitChunks && graph.dependencies.has(late);
    return customSerializer(entry, preModules, isSplit ? joined(graph) : graph, options);
  };
  return config;

  /**
   * Makes the module `late` import the app's modules that are loaded with `import()`, so that they
   * share one file.
   */
  function joined(graph) {
    const dependencies = new Map(graph.dependencies);
    const comeLate = new Map();
    for (const [path, module] of graph.dependencies) {
      const wanted = new Map(module.dependencies);
      for (const [key, dependency] of wanted) {
        const target = dependency.absolutePath;
        if (!isImportedLate(dependency) || !isOwn(target)) continue;
        if (isFirst(target)) wanted.set(key, atOnce(dependency));
        else if (target !== late) comeLate.set(target, atOnce(dependency));
      }
      dependencies.set(path, { ...module, dependencies: wanted });
    }
    dependencies.set(late, { ...dependencies.get(late), dependencies: comeLate });
    // Metro iterates over `dependencies` to find the modules for which it starts a new file. This
    // leaves out the modules that are already in the file of `src/boot/late.ts`.
    dependencies[Symbol.iterator] = () =>
      [...dependencies.entries()].filter(([path]) => !comeLate.has(path)).values();
    return { ...graph, dependencies };
  }

  function isOwn(path) {
    if (!path?.startsWith(src + sep)) return false;
    const inSource = path.slice(src.length).replaceAll(sep, '/');
    return PICKER.test(inSource) || !ALONE.test(inSource);
  }

  function isFirst(path) {
    return first.includes(path) || path.endsWith('_layout.tsx');
  }
};

const isImportedLate = ({ data }) => data.data.asyncType === 'async';

const atOnce = (dependency) => ({
  ...dependency,
  data: { ...dependency.data, data: { ...dependency.data.data, asyncType: null } },
});
