import { expect, test } from 'vitest';
import { receivedName } from './received-name';

test.each([
  ['Chinese', '欧阳娜娜 辻󠄀'],
  ['traditional Chinese', '陳奕迅·阿信'],
  ['English', 'Mary-Ann O’Neil 3rd'],
  ['Korean', '김민준 (엄마)'],
  ['Japanese', '山田　太郎 葛󠄀城'],
  ['Thai', 'น้ำผึ้ง เจริญสุข'],
  ['Vietnamese', 'Nguyễn Thị Ánh'],
  ['decomposed Vietnamese', 'Nguyễn Ánh'.normalize('NFD')],
  ['Indonesian', 'I Gusti Ngurah "Rai"'],
  ['Malay', 'Nur Aisyah bte. Ali'],
  ['Hindi', 'श्रीमती शक्‍ति पंड्या'],
  ['German', 'Jürgen Groß-Weiß'],
  ['Russian', 'Ёлка Щукина'],
  ['French', 'Anaïs L’Hôte'],
  ['Italian', 'Niccolò D’Angiò'],
  ['Portuguese', 'João Conceição'],
  ['Spanish', '¡Íñigo Muñoz!'],
  ['Turkish', 'İpek Çağlı Işık'],
  ['Arabic', 'عبدُ الرّحمٰن بن عليّ'],
  ['Persian', 'علی‌رضا مه‌سا'],
  ['Malayalam', 'അനില്‍ കുമാര്‍'],
  ['Sinhala', 'ශ්‍රී ලංකා'],
  ['emoji', '👩‍👧 🏴󠁧󠁢󠁥󠁮󠁧󠁿 ❤️‍🔥 👍🏽 1️⃣ 🇰🇪 🏳️‍🌈 ♥︎'],
])('an honest name stays as it was typed: %s', (_, name) => {
  expect(receivedName(name)).toBe(name);
});

test.each([
  ['@frieda', 'frieda'],
  ['\uFE0F@frieda', 'frieda'],
  ['\u034F \u200B＠@frieda', 'frieda'],
  ['\u0301\u2800@frieda', 'frieda'],
  ['ا\u200D\u200D\u200D', 'ا\u200D'],
  ['fri\u200Deda\uFE0F', 'frieda'],
  ['Ann\u202Egpj', 'Anngpj'],
  ['Ann\n\n\nsigned out', 'Ann signed out'],
  ['\u3164 \u200D\u034F\u{E0041}', ''],
  [7, undefined],
])('%j is read as %j', (received, name) => {
  expect(receivedName(received)).toBe(name);
});
