// The dark design of calls and meetings. Lengths are in points, for a screen of `DESIGN_W`.

export const CallColors = {
  bg: '#0F1622',
  /** The bars above and below the large video, and the background of the small one. */
  bar: '#1E232B',
  ctlBg: '#5A6472',
  ctlOn: '#2EA525',
  hangup: '#EF4444',
  answer: '#2EA525',
  text: '#F5F6FA',
  subText: '#9AA3AF',
  avatarRing: 'rgba(255,255,255,0.12)',
  pill: 'rgba(0,0,0,0.40)',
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

/** `pad…` and `margin…` are distances from the edges. `gap…` is the space between neighbours. */
export const CallMetrics = {
  ctlSize: 60,
  ctlIcon: 30,
  ctlRowPadH: 36,
  /** The space between the buttons and the bottom safe area. */
  ctlRowBottom: 30,
  /**
   * The rings around the answer button. The largest one determines how much space the button takes.
   */
  answerHalo: [
    { size: 86, opacity: 0.15 },
    { size: 72, opacity: 0.2 },
  ],
  avatar: 96,
  avatarPhoto: 80,
  minimize: 24,
  /** The space between the top safe area and the top bar. */
  topBarOffset: 7,
  minimizeLeft: 20,
  /** The distance from the top bar to the other person's picture. Low screens have less. */
  headerTop: 147,
  videoBar: 170,
  /**
   * The small video. `right` is its distance from the screen's edge, `bottom` that from the
   * buttons.
   */
  pip: { w: 100, h: 140, radius: 14, right: 25, bottom: 35 },
  pill: { height: 32, icon: 14, gap: 4, padH: 12, gapV: 16 },
  /** The buttons of a failed call that can be tried again. */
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

/** The colours of meetings. */
export const ConfColors = {
  bg: CallColors.bg,
  card: CallColors.bar,
  text: CallColors.text,
  subText: CallColors.subText,
  ctlOff: '#5A6472',
  /** The colour of switched-on controls, and of members who are speaking or have joined. */
  on: CallColors.answer,
  /** The colour of the button that leaves the meeting, and of members whom the host has muted. */
  leave: CallColors.hangup,
  /**
   * The microphone button while it is off, and the frame of the small picture whose member is shown
   * large.
   */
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
  /**
   * The rings around the microphone button. The first one determines how much space the button
   * takes.
   */
  micHalo: [
    { size: 124, opacity: 0.15 },
    { size: 102, opacity: 0.2 },
  ],
  ctlLabelGap: 10,
  /** Moves the buttons at the sides down, level with the middle of the microphone button. */
  ctlSideDrop: 32,
  /**
   * The smallest distance between the buttons and the bottom edge. The bottom safe area may be
   * larger.
   */
  ctlBottom: 25,
  ctlRowPadH: 51,
  ctlRowPadHMin: 16,
} as const;
