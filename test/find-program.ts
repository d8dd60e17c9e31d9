import { accessSync, constants } from 'node:fs';
import { delimiter, isAbsolute, join } from 'node:path';

/** The path of the first of these programs that is installed. Each is a name or a whole path. */
export function findProgram(...programs: string[]): string | undefined {
  const folders: string[] = (process.env.PATH ?? '').split(delimiter);
  return programs
    .flatMap((program) =>
      isAbsolute(program) ? program : folders.map((folder) => join(folder, program)),
    )
    .find(isProgram);
}

function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
