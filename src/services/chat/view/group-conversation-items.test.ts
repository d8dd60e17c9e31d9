import { expect, test } from 'vitest';
import type { ChatMessage } from '@/services/chat/chat-records';
import { frameContactCard } from '@/services/chat/codecs/cards';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { didNamed } from '../../../../test/did-named';
import { buildGroupItems } from './group-conversation-items';

const DAY = 86_400_000;
const NOON = new Date(2026, 2, 2, 12).getTime();
const ANN = { senderDid: didNamed('ann') };
const BEN = { senderDid: didNamed('ben') };
const OWN = { fromMe: true };
const LINE = { system: true, text: 'Ann joined' };
const MEETING = {
  meeting: { kind: 'started', hostDid: didNamed('ann'), durationSec: 0, participants: 0 },
} as const;
const CARD = { ...ANN, text: frameContactCard({ did: didNamed('carl') }) };
const NEXT_DAY = { ts: NOON + DAY };

/** One letter per item: "M" for a message with its author's picture, "m" for one without. */
const LETTERS = { sep: '|', sys: 's', meeting: 'r', msg: 'm' };

test.each<[string, Partial<ChatMessage>[], normal: string, privately?: string]>([
  ['one person after another', [ANN, ANN, BEN, ANN], '|MmMM'],
  ['a line between', [ANN, LINE, ANN], '|MsM'],
  ['a meeting between', [ANN, MEETING, ANN], '|MrM'],
  ['a card, which has no author', [BEN, CARD, ANN], '|MMM'],
  ['a new day', [ANN, { ...ANN, ...NEXT_DAY }], '|M|M'],
  ['own messages', [OWN, OWN, ANN, OWN], '|mmMm', '|MmMM'],
])('%s', (_name, messages, normal, privately = normal) => {
  const records = messages.map(
    (fields, index): ChatMessage => ({
      ...{ id: rowId(`${index}`), fromMe: false, text: '', ts: NOON },
      ...fields,
    }),
  );
  const shown = (isPrivate: boolean) =>
    buildGroupItems(records, isPrivate)
      .map((item) => (item.kind === 'msg' && item.showAvatar ? 'M' : LETTERS[item.kind]))
      .join('');
  expect([shown(false), shown(true)]).toEqual([normal, privately]);
});
