import { expect, test } from 'vitest';
import { lastActiveAtOf, makeDraft, restoreDraft } from './conversation-draft';

test('a draft keeps its text to the character, and nothing that says nothing', () => {
  expect(makeDraft('  ', { now: 1, replyToMessageId: 'm' })).toBeUndefined();
  expect(makeDraft(' hi ', { now: 1, mentions: [] })).toEqual({ text: ' hi ', updatedAt: 1 });
  const draft = makeDraft('hi', { now: 9000, mentions: ['a'], replyToMessageId: 'm' });
  expect(restoreDraft(draft)).toEqual({ text: 'hi', mentions: ['a'], replyToMessageId: 'm' });
  expect(restoreDraft()).toEqual({ text: '', mentions: [], replyToMessageId: undefined });
  expect([lastActiveAtOf(draft, 7000), lastActiveAtOf(draft, 9500)]).toEqual([9000, 9500]);
});
