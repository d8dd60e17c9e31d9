import type * as Phones from './device-info';

/**
 * Browsers hide the device's model, so their own name takes its place. In the list of an identity's
 * devices it is as useful.
 */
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
  // The order matters, because most browsers also send the names of browsers that stand further
  // down here.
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
