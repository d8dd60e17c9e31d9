/**
 * Sizes and colours of the messages in a chat. Lengths are in points, and the same on screens of
 * any width.
 */

export const STREAM_PAD_H = 16;
export const STREAM_PAD_H_GROUP = 16;
export const STREAM_PAD_V = 12;
/** The space between two messages. */
export const MSG_GAP = 12;

export const BUBBLE_MAX_W = 262;
export const FILE_BUBBLE_MAX_W = 296;
export const BUBBLE_PAD_V = 8;
export const BUBBLE_PAD_H = 12;
/** The space between the parts of a translated message. */
export const BUBBLE_GAP = 8;
export const BUBBLE_RADIUS = 12;
export const BUBBLE_R = 16;
/**
 * The radius of the corner with the tail. It is at the bottom right of own bubbles and at the
 * bottom left of received ones.
 */
export const BUBBLE_R_TAIL = 6;
/** Own bubbles have no shadow. Cards and buttons in a chat use this one too. */
export const BUBBLE_SHADOW_THEIRS = '0px 1px 3px rgba(15, 23, 42, 0.08)';
export const BUBBLE_BG_THEIRS = '#FFFFFF';
export const BUBBLE_BG_MINE = '#D6CFE4';

export const IMG_BUBBLE_RADIUS = 12;
export const IMG_BUBBLE_RADIUS_TAIL = 0;
/** The height of the gradient at the bottom of a picture. It keeps the time readable. */
export const IMG_SCRIM_H = 44;
export const IMG_SCRIM_COLORS = ['rgba(0,0,0,0)', 'rgba(0,0,0,0.5)'] as const;
export const IMG_TIME_SIZE = 12;
export const IMG_TIME_LH = 14.4;
export const IMG_META_ON_SCRIM = '#FFFFFF';
export const RECEIPT_ON_SCRIM = '#FFFFFF';
export const RECEIPT_ON_SCRIM_READ = '#22C55E';

// The font size and line height of a message's text. The line height of the design (LH) is too low
// for the font, so lines are drawn with LH_FIT. The negative margin COMP above and below each text
// makes up for the difference of one line.
export const BODY_SIZE = 17;
export const BODY_LH = 20.4;
export const BODY_LH_FIT = 25;
export const BODY_COMP = 2.3;

/** The space between the end of a text and its time and ticks. */
export const GROUP_BUBBLE_GAP = 4;
export const GROUP_BUBBLE_MAX_W = 296;
export const GROUP_AVATAR = 30;
export const GROUP_AVATAR_GAP = 4;
export const GROUP_META_WRAP_GAP = 8;
export const GROUP_NAME_SIZE = 11;
export const GROUP_NAME_LH = 13.2;
export const GROUP_NAME_COLOR = '#483F61';
export const GROUP_NAME_GAP = 2;
export const GROUP_SYS_PAD_V = 4;
export const GROUP_SYS_PAD_H = 11;
export const GROUP_SYS_RADIUS = 11;
export const GROUP_SYS_BG = '#EDF0F5';

export const META_SIZE = 12;
export const META_LH = 14.4;
/** The space between the time and the ticks. */
export const META_GAP = 2;
export const META_THEIRS = '#9AA3AF';
export const META_MINE = '#877BA6';
export const RECEIPT_DIM = '#B3A8CB';
export const RECEIPT_READ = '#483F61';

// The look of a translated message. Its body is the original text and the translation.
export const TRANS_BODY_SIZE = 15;
export const TRANS_BODY_LH = 18;
export const TRANS_BODY_LH_FIT = 23;
export const TRANS_BODY_COMP = 2.5;
export const TRANS_META_SIZE = 11;
export const TRANS_META_LH = 13.2;
export const TRANS_FOOTER_GAP = 4;
export const TRANS_DIVIDER_THEIRS = '#EDEEF3';
export const TRANS_DIVIDER_MINE = '#6E6293';

export const REACT_ROW_H = 24;
export const REACT_ROW_GAP = 4;
export const REACT_MAX_ROWS = 3;
export const REACT_MAX_H = 80;
export const REACT_COL_GAP = 2;
export const REACT_MAX_W = 262;
export const GROUP_REACT_MAX_W = 296;

export const receiptColor = (status: string): string =>
  status === 'read' ? RECEIPT_READ : RECEIPT_DIM;

export const scrimReceiptColor = (status: string): string =>
  status === 'read' ? RECEIPT_ON_SCRIM_READ : RECEIPT_ON_SCRIM;
