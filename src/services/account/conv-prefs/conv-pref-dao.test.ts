import { expect, test, vi } from 'vitest';
import { openAccountDb } from '@/state/db/account-db';
import { loadAllPrefs, readCursor, upsertPref, writeCursor } from './conv-pref-dao';
import { defaultPref } from './conv-pref-model';

const SESSION = 'a'.repeat(64);

async function openDb() {
  const db = await openAccountDb('did:zq:00112233445566778899aabbccddeeff');
  await db.execAsync('DELETE FROM conv_pref');
  return db;
}

test('keeps one record for each conversation, the last', async () => {
  const db = await openDb();
  const full = {
    ...defaultPref(SESSION),
    ...{ pinned: true, pinnedAt: 5, muted: true, muteUntil: 9, hidden: true, deleted: true },
    ...{ readWatermark: 7, version: 3, updatedAt: 8 },
    draft: { text: 'Hi', mentions: ['Ben'], replyToMessageId: 'm1', updatedAt: 6 },
  };
  await upsertPref(db, full);
  expect(await loadAllPrefs(db)).toEqual([full]);

  const draft = { text: 'Hi', mentions: [], updatedAt: 6 };
  await upsertPref(db, { ...defaultPref(SESSION), draft });
  expect(await loadAllPrefs(db)).toEqual([
    { ...defaultPref(SESSION), draft: { text: 'Hi', updatedAt: 6 } },
  ]);
});

test.each([
  ['no draft', 'draft_text = NULL, draft_mentions = \'["Ben"]\'', undefined],
  ['texts only', `draft_mentions = '["Ben", 7, "Cat"]'`, { mentions: ['Ben', 'Cat'] }],
  ['damaged mentions', "draft_mentions = '[\"Ben'", { text: 'Hi', mentions: undefined }],
])('reads what an odd row holds: %s', async (_, change, draft) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const db = await openDb();
  await upsertPref(db, { ...defaultPref(SESSION), draft: { text: 'Hi', updatedAt: 1 } });
  await db.execAsync(`UPDATE conv_pref SET ${change}`);
  const [pref] = await loadAllPrefs(db);
  if (draft) expect(pref?.draft).toMatchObject(draft);
  else expect(pref?.draft).toBeUndefined();
});

test('remembers how far each scope has come', async () => {
  const db = await openDb();
  await writeCursor(db, 'conv_pref', '7', 1);
  await writeCursor(db, 'conv_pref', '8', 2);
  expect(await readCursor(db, 'conv_pref')).toEqual({ cursor: '8' });
  expect(await readCursor(db, 'other')).toBeNull();
});
