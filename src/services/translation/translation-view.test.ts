import { expect, test } from 'vitest';
import type { ChatMessage } from '@/services/chat/chat-records';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { sentTranslationView } from './translation-view';

const sent: ChatMessage = {
  ...{ id: rowId('m'), ts: 1, fromMe: true, text: 'Guten Morgen' },
  ...{ originalText: '早上好', translatedFrom: 'zh' },
};

test('an own translated message shows what was typed, until it is edited', () => {
  const both = { top: '早上好', bottom: 'Guten Morgen', from: '中文', status: '' };
  expect(sentTranslationView(sent)).toMatchObject(both);
  expect(sentTranslationView({ ...sent, text: 'Guten Abend', editedAt: 2 })).toBeNull();
  expect(sentTranslationView({ ...sent, fromMe: false })).toBeNull();
  expect(sentTranslationView({ ...sent, text: '早上好' })).toBeNull();
});
