import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openRecords } from './records.ts';

function folder(): string {
  const path = mkdtempSync(join(tmpdir(), 'localnet-'));
  onTestFinished(() => rmSync(path, { recursive: true }));
  return path;
}

test('pages through the records of one owner in the order of their keys', () => {
  const notes = openRecords().table<number>('notes');
  for (const n of [3, 1, 2]) notes.set(['ann', `${n}`], n);
  notes.set(['anna', '0'], 0);
  expect(notes.list('ann')).toEqual([1, 2, 3]);
  const first = notes.page(['ann'], { limit: 2 });
  expect(first).toEqual({ items: [1, 2], last: '2', isEnd: false });
  expect(notes.page(['ann'], { after: first.last, limit: 2 })).toMatchObject({
    items: [3],
    isEnd: true,
  });
  expect(notes.get('bob', '1')).toBeUndefined();
});

test('keeps a file over a restart, and nothing of what failed half-way', () => {
  const file = join(folder(), 'new', 'network.db');
  const before = openRecords(file);
  before.table('notes').set(['kept'], { text: 'a' });
  before.table('notes').set(['bytes'], Buffer.of(1, 2));
  expect(() =>
    before.atomic(() => {
      before.table('notes').set(['lost'], 1);
      throw new Error('stop');
    }),
  ).toThrow('stop');
  before.close();

  const after = openRecords(file);
  expect(after.table('notes').list()).toEqual([Buffer.of(1, 2), { text: 'a' }]);
  after.close();
});

test('sets a damaged file aside and begins a new one', () => {
  const path = folder();
  const file = join(path, 'network.db');
  writeFileSync(file, 'this is no database, however long it may be'.repeat(100));
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const records = openRecords(file);
  records.table('notes').set(['new'], 1);
  records.close();
  const aside = readdirSync(path).find((name) => name.includes('damaged')) ?? '';
  expect(readFileSync(join(path, aside), 'utf8')).toContain('this is no database');
  expect(warn).toHaveBeenCalledWith(expect.stringContaining(aside));
});
