import type * as Phones from './device-info';

/** A browser hides the model. Its own name tells the devices of an identity apart as well. */
export const deviceInfo: typeof Phones.deviceInfo = {
  osName: recognised({
    Android: /Android/,
    iOS: /iPhone|iPad/,
    Windows: /Windows/,
    macOS: /Macintosh/,
    ChromeOS: /CrOS/,
    Linux: /Linux/,
  }),
  osVersion: null,
  // Most of them also claim to be those that follow.
  modelName: recognised({
    Edge: /Edg/,
    Opera: /OPR/,
    Firefox: /Firefox|FxiOS/,
    Chrome: /Chrome|CriOS/,
    Safari: /Safari/,
  }),
};

function recognised(marks: Record<string, RegExp>): string | null {
  const found = Object.entries(marks).find(([, mark]) => mark.test(navigator.userAgent));
  return found?.[0] ?? null;
}
