/** The dark look of calls and meetings. Lengths are points; a screen of this width was the model. */
export const DESIGN_W = 402;

export const CallColors = {
  bg: '#0F1622',
  /** Above and below a video, and where a video is missing. */
  bar: '#1E232B',
  ctlBg: '#5A6472',
  ctlOn: '#2EA525',
  hangup: '#EF4444',
  answer: '#2EA525',
  text: '#F5F6FA',
  subText: '#9AA3AF',
  avatarRing: 'rgba(255,255,255,0.12)',
  pill: 'rgba(0,0,0,0.40)',
  /** Of a second call that comes in. */
  banner: 'rgba(35,41,51,0.96)',
  bannerSub: 'rgba(255,255,255,0.70)',
  reconnectBg: 'rgba(255,255,255,0.12)',
  reconnectText: 'rgba(255,255,255,0.92)',
  reconnectDot: '#F59E0B',
  scrim: 'rgba(0,0,0,0.55)',
  modalBg: '#1E232B',
  modalAction: '#6E6293',
  white: '#FFFFFF',
} as const;

/** `padH`, `padV` and `margin…` are insets, `gap…` lies between neighbours. */
export const CallMetrics = {
  ctlSize: 60,
  ctlIcon: 30,
  ctlRowPadH: 36,
  /** Above the inset of the screen. */
  ctlRowBottom: 30,
  /** The widest ring sets the size of the button's box. */
  answerHalo: [
    { size: 86, opacity: 0.15 },
    { size: 72, opacity: 0.2 },
  ],
  avatar: 96,
  avatarPhoto: 80,
  minimize: 24,
  /** Below the inset of the screen. */
  topBarOffset: 7,
  minimizeLeft: 20,
  /** From the top bar to the name in a voice call. */
  headerTop: 147,
  videoBar: 170,
  /** The own video: distances from the right and the bottom edge. */
  pip: { w: 100, h: 140, radius: 14, right: 25, bottom: 35 },
  pill: { height: 32, icon: 14, gap: 4, padH: 12, gapV: 16 },
  /** While the call can be tried again. */
  retryRow: { btnBottom: 52, labelGap: 8 },
  banner: { top: 12, marginH: 16, height: 84, radius: 16, padLeft: 16, padRight: 8, btnGap: 8 },
  reconnect: { height: 32, padH: 12, dot: 8, top: 73 },
  modal: { width: 300, height: 125, radius: 16, padH: 20, titleTop: 24, btnHeight: 35 },
} as const;

export const CallType = {
  name: { size: 28, lh: 33.6, weight: 'bold' },
  nameActive: { size: 30, lh: 42, weight: 'medium' },
  status: { size: 15, lh: 18, weight: 'regular' },
  duration: { size: 14, lh: 20, weight: 'medium' },
  pill: { size: 13, lh: 15.6, weight: 'regular' },
  ctlLabel: { size: 15, lh: 22, weight: 'medium' },
  bannerTitle: { size: 15, lh: 18, weight: 'medium' },
  bannerSub: { size: 12, lh: 14.4, weight: 'regular' },
  reconnect: { size: 13, lh: 15.6, weight: 'medium' },
  modalTitle: { size: 17, lh: 20.4, weight: 'medium' },
  modalBtn: { size: 16, lh: 19.2, weight: 'medium' },
} as const;

/** Of meetings. */
export const ConfColors = {
  bg: CallColors.bg,
  card: CallColors.bar,
  text: CallColors.text,
  subText: CallColors.subText,
  ctlOff: '#5A6472',
  /** Also who speaks or has joined. */
  on: CallColors.answer,
  /** Also who was muted by the host. */
  leave: CallColors.hangup,
  /** Around the microphone while it is off, and the selected picture. */
  haloOff: '#877BA6',
  addBg: 'rgba(245,246,250,0.10)',
  videoNameBar: 'rgba(30,35,43,0.90)',
} as const;

export const ConfMetrics = {
  padH: 20,
  headerTop: 7,
  headerLineGap: 4,
  headerToCard: 23,
  rowAvatarGap: 12,
  cardRadius: 26,
  cardPad: 15,
  cardPadV: 24,
  rowGap: 24,
  avatar: 50,
  speakingRing: 64,
  rowIcon: 20,
  rowName: { size: 16, lh: 19.2 },
  rowSub: { size: 14, lh: 16.8 },
  rowTextGap: 4.8,
  segText: { size: 14, lh: 16.8 },
  videoCard: { height: 204 },
  videoColGap: 14,
  videoRowGap: 16,
  videoNameBarH: 40,
  ctl: 60,
  ctlIcon: 30,
  mic: 88,
  micIcon: 42,
  /** The first ring sets the width of the microphone's column. */
  micHalo: [
    { size: 124, opacity: 0.15 },
    { size: 102, opacity: 0.2 },
  ],
  ctlLabelGap: 10,
  /** The buttons at the sides hang lower than the microphone. */
  ctlSideDrop: 32,
  /** At least: the inset of the screen may be larger. */
  ctlBottom: 25,
  ctlRowPadH: 51,
  ctlRowPadHMin: 16,
} as const;
