import { readdirSync, readFileSync } from 'node:fs';
import { sep } from 'node:path';
import { expect, test } from 'vitest';

const filesIn = (folder: string): string[] =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => /\.tsx?$/.test(name))
    .map((name) => name.replaceAll(sep, '/'));

test('every address that the screens open has its screen', () => {
  const routes = filesIn('src/app').map((name) => `/${name.replace(/^\(tabs\)\/|\.tsx?$/g, '')}`);
  const nowhere = ['app', 'components', 'hooks', 'navigation', 'state'].flatMap((folder) =>
    filesIn(`src/${folder}`)
      .filter((name) => !name.includes('.test.'))
      .flatMap((name) => {
        const text = readFileSync(`src/${folder}/${name}`, 'utf8');
        const addresses = text.matchAll(/['"`](\/[a-z][\w/[\]-]*)(\?[^'"`]*)?['"`]/g);
        return [...addresses].map(([, path = '']) => `${folder}/${name}: ${path}`);
      })
      // The beginning of a screen's address is allowed too, because some code compares the current
      // address with it.
      .filter((line) => !routes.some((route) => route.startsWith(line.split(': ')[1] ?? ''))),
  );
  expect(nowhere).toEqual([]);
});
