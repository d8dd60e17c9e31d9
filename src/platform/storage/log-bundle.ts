import { bytesToHex, concatBytes } from '@noble/hashes/utils.js';
import { Gzip } from 'fflate';
import { breathe } from '@/lib/breather';
import { primitives } from '@/platform/primitives';
import { fileSystem } from './file-system';
import type { LogBundle, LogBundleRequest } from './native-log';

/** Events about the log itself. If there are no others, the log isn't worth sending. */
const HOUSEKEEPING = new Set(['proc.start', 'log.io', 'errlog.upload']);

interface Line {
  t: number;
  ev: string;
  fatal?: boolean;
}

interface LogFiles {
  /** The log files, oldest first. */
  uris: readonly string[];
  /** Whether the log has its largest number of files, so that older ones may have been removed. */
  isFull: boolean;
  /** A folder that contains nothing but the bundle. */
  folder: string;
}

/**
 * Packs the log lines since the last upload. The bundle has one JSON object per line. The first one
 * tells who sends it and why.
 */
export async function packLog(
  { uris, isFull, folder }: LogFiles,
  { sinceT, onlyIfEvent, manifest }: LogBundleRequest,
): Promise<LogBundle | null> {
  const packed: Uint8Array[] = [];
  const gzip = new Gzip((bytes) => packed.push(bytes));
  const pack = (lines: string[]) =>
    gzip.push(new TextEncoder().encode(lines.map((line) => `${line}\n`).join('')));

  const facts = { lines: 0, events: 0, errors: 0, crashes: 0, lastT: 0 };
  let hasOlder = false;
  function isNew(text: string): boolean {
    const line = parsed(text);
    if (!line || line.t <= sinceT) {
      hasOlder ||= !!line;
      return false;
    }
    facts.lines += 1;
    if (!HOUSEKEEPING.has(line.ev)) facts.events += 1;
    if (line.ev === 'error') facts.errors += 1;
    if (line.ev === 'error' && line.fatal) facts.crashes += 1;
    facts.lastT = Math.max(facts.lastT, line.t);
    return true;
  }

  pack([JSON.stringify(manifest)]);
  for (const uri of uris) {
    const text = new TextDecoder().decode(await fileSystem.readAsync(uri));
    pack(text.split('\n').filter(isNew));
    await breathe();
  }
  gzip.push(new Uint8Array(), true);
  const { events, ...counts } = facts;
  if (counts.lines === 0 || (onlyIfEvent && events === 0)) return null;

  const content = concatBytes(...packed);
  return {
    ...counts,
    path: keep(content, folder),
    size: content.length,
    sha256: bytesToHex(primitives.sha256(content)),
    truncated: isFull && !hasOlder,
  };
}

function keep(content: Uint8Array, folder: string): string {
  // Also removes what is left of an earlier upload during which the app ended.
  fileSystem.remove(folder);
  fileSystem.makeFolder(folder);
  const path = `${folder}log-${Date.now()}.gz`;
  fileSystem.write(path, content);
  return path;
}

/**
 * Parses a line of the log. `null` if it is incomplete, because the app may have ended while
 * writing it.
 */
function parsed(line: string): Line | null {
  try {
    return JSON.parse(line);
  } catch {
    return null;
  }
}
