import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import {
  avatarInitials,
  ConfColors,
  ctlRowPad,
  layoutVideoTiles,
  meetingEndedTitle,
  meetingRecordSubtitle,
  meetingStartedText,
  participantsLine,
  rowsOfVideoTiles,
  stageThumbLook,
} from './meeting-view';

test.each([
  [3725.9, '1:02:05'],
  [65, '01:05'],
  [-1, '00:00'],
])('a meeting of %d seconds', (durationSec, dur) => {
  const text = meetingRecordSubtitle({ durationSec, participants: 4 }, 'Orchid');
  expect(text).toBe(`Orchid 发起 · 时长 ${dur} · 4 人参与`);
});

test('texts name the kind of meeting', () => {
  expect(meetingStartedText('Orchid')).toBe('Orchid 发起了群会议');
  expect(meetingStartedText('Orchid', 'video')).toBe('Orchid 发起了群视频');
  expect(meetingEndedTitle('audio')).toBe('群音频已结束');
  expect(participantsLine(3, 6_000_999)).toBe('3 人参与 / 100:00');
});

test.each([
  ['a', ['A']],
  ['ab', ['ab']],
  ['abc', ['A', 'bc']],
  ['abcd', ['ab', 'cd']],
])('the videos of %s', (letters, rows) => {
  const members = Array.from(letters, (letter) => canonicalDid(letter.repeat(32)));
  const drawn = rowsOfVideoTiles(layoutVideoTiles(members)).map((row) =>
    row.map(({ did, full }) => (full ? did.toUpperCase() : did).slice(-1)).join(''),
  );
  expect(drawn).toEqual(rows);
});

test('a picture on the stage shows who is selected, speaks, or was muted', () => {
  const { leave, haloOff, on, text } = ConfColors;
  const quiet = { muted: false, selected: false, speaking: false, videoOn: true };
  const look = (change: Partial<typeof quiet>) =>
    Object.values(stageThumbLook({ ...quiet, ...change }));
  expect(look({})).toEqual([null, text, false]);
  expect(look({ selected: true, muted: true })).toEqual([leave, leave, false]);
  expect(look({ selected: true, speaking: true })).toEqual([haloOff, on, false]);
  expect(look({ speaking: true, videoOn: false })).toEqual([on, on, true]);
});

test('the buttons take their room from the edges', () => {
  expect([402, 300, 250].map(ctlRowPad)).toEqual([51, 28, 16]);
});

test.each([
  ['  ', ''],
  ['Orchid', 'Or'],
  [' Orchid  Lake Side ', 'OL'],
  ['🎉🎈🎁', '🎉🎈'],
  ['Orchid 🎉', 'O🎉'],
])('the initials of %j', (name, initials) => {
  expect(avatarInitials(name)).toBe(initials);
});
