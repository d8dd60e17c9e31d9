// What one hears of a call before anybody speaks, written as plain samples.
import { mkdirSync, writeFileSync } from 'node:fs';

const FOLDER = new URL('../../src/assets/sounds/', import.meta.url);

/** Partials of a struck bar of wood: how high, how loud, how fast they fade. */
const BAR = [
  [1, 1, 5],
  [3.9, 0.22, 14],
  [8.2, 0.05, 30],
];

/** A struck bar. The first milliseconds rise, or it would click. */
const strike = (hertz) => (t) =>
  Math.min(1, t / 0.004) *
  BAR.reduce(
    (sum, [ratio, level, fade]) =>
      sum + level * Math.sin(2 * Math.PI * hertz * ratio * t) * Math.exp(-fade * t),
    0,
  );

/** The tone of an exchange, softened at both ends. */
const tone = (hertz, seconds) => (t) =>
  t > seconds ? 0 : Math.min(1, t / 0.02, (seconds - t) / 0.02) * Math.sin(2 * Math.PI * hertz * t);

/** Notes that rise and come back, twice, and then a breath. */
const [A4, D5, E5, FS5, A5] = [440, 587.33, 659.25, 739.99, 880];
const PHRASE = [D5, FS5, A5, E5, FS5, D5, A4, D5];
const BEAT = 0.17;
const ringtone = [0, PHRASE.length * BEAT + 0.2].flatMap((start) =>
  PHRASE.map((hertz, beat) => ({ at: start + beat * BEAT, sound: strike(hertz) })),
);

write('ringtone', { rate: 16_000, seconds: 4.2, level: 0.55, notes: ringtone });
write('ringback', { rate: 8000, seconds: 5, level: 0.2, notes: [{ at: 0, sound: tone(450, 1) }] });

function write(name, { rate, seconds, level, notes }) {
  const samples = new Int16Array(Math.round(seconds * rate));
  for (let i = 0; i < samples.length; i += 1) {
    const t = i / rate;
    const sum = notes.reduce((sum, { at, sound }) => (t < at ? sum : sum + sound(t - at)), 0);
    samples[i] = Math.round(Math.tanh(sum * level) * 32_000);
  }
  const data = Buffer.from(samples.buffer);
  const header = Buffer.alloc(44);
  header.write('RIFF', 0);
  header.writeUInt32LE(36 + data.length, 4);
  header.write('WAVEfmt ', 8);
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20); // plain samples
  header.writeUInt16LE(1, 22); // one channel
  header.writeUInt32LE(rate, 24);
  header.writeUInt32LE(rate * 2, 28);
  header.writeUInt16LE(2, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36);
  header.writeUInt32LE(data.length, 40);
  mkdirSync(FOLDER, { recursive: true });
  writeFileSync(new URL(`${name}.wav`, FOLDER), Buffer.concat([header, data]));
}
