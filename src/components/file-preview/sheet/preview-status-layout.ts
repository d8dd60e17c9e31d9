export const BUTTON_HEIGHT = 50;
export const BUTTON_GAP = 24;

/**
 * Height of picture, title and description on a page that tells why a file has no preview. Used
 * until it has been measured.
 */
export const USUAL_INFO_HEIGHT = 169.6;

const MOST_ABOVE = 150;
const MOST_BELOW = 204;
const LEAST = 16;

/**
 * Returns the space above the picture and below the button of a page that tells why a file has no
 * preview. On a short page, the space above shrinks first. `height` is 0 until the page has been
 * measured.
 */
export function previewStatusSpacing(height: number, infoHeight: number) {
  if (height === 0) return { above: MOST_ABOVE, below: MOST_BELOW };
  const free = height - BUTTON_HEIGHT - BUTTON_GAP - infoHeight;
  const below = clamp(free - LEAST, MOST_BELOW);
  return { above: clamp(free - below, MOST_ABOVE), below };
}

const clamp = (room: number, most: number) => Math.min(most, Math.max(LEAST, room));
