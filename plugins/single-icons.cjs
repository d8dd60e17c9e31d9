const { readFileSync } = require('node:fs');
const { join } = require('node:path');

const INDEX = '@/components/icons';

/** Makes `import { IconAdd20 } from '@/components/icons'` load only that icon, and not all. */
module.exports = ({ types }) => {
  const index = readFileSync(join(__dirname, '../src/components/icons/index.ts'), 'utf8');
  const modules = new Map();
  for (const [, names, file] of index.matchAll(/export {([^}]*)} from '\.(.*)'/g)) {
    for (const name of names.match(/\w+/g)) modules.set(name, INDEX + file);
  }

  return {
    visitor: {
      ImportDeclaration(path) {
        const { source, specifiers } = path.node;
        if (source.value !== INDEX) return;
        const icons = specifiers.filter(({ imported }) => modules.has(imported.name));
        // Icons that were added after this process started aren't known here. Their import stays as
        // it is.
        const others = specifiers.filter((specifier) => !icons.includes(specifier));
        if (icons.length === 0) return;
        path.replaceWithMultiple([
          ...icons.map((icon) => {
            const module = modules.get(icon.imported.name);
            return types.importDeclaration([icon], types.stringLiteral(module));
          }),
          ...(others.length > 0 ? [types.importDeclaration(others, source)] : []),
        ]);
      },
    },
  };
};
