/** Generates src/services/wire/gen from the schema in proto. This needs the program `protoc`. */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

const SCHEMA = 'proto';
const GENERATED = 'src/services/wire/gen';

/** Changes to the generated code, where the app's formats differ from what the generator writes. */
const CHANGES = [
  {
    why: 'packed lists are written even when they are empty',
    from: /if \(message\.\w+\.length !== 0\) (\{\s+writer\.uint32\(\d+\)\.fork\(\);)/g,
    to: '$1',
  },
  {
    why: 'JSON may hold URL-safe base64, which browsers refuse',
    from: /globalThis\.atob\(b64\)/g,
    to: 'globalThis.atob(b64.replace(/-/g, "+").replace(/_/g, "/"))',
  },
];

const schemas = readdirSync(SCHEMA).filter((name) => name.endsWith('.proto'));

execFileSync(
  'protoc',
  [
    '--plugin=node_modules/.bin/protoc-gen-ts_proto',
    '--ts_proto_opt=forceLong=bigint',
    `--ts_proto_out=${GENERATED}`,
    `--proto_path=${SCHEMA}`,
    ...schemas,
  ],
  { stdio: 'inherit' },
);

const files = schemas.map((name) => join(GENERATED, name.replace('.proto', '.ts')));
for (const { why, from, to } of CHANGES) {
  const matches = files.filter((file) => {
    const code = readFileSync(file, 'utf8');
    const changed = code.replace(from, to);
    writeFileSync(file, changed);
    return changed !== code;
  });
  if (matches.length === 0) throw new Error(`The generator's code has changed: ${why}`);
}
