/** Milliseconds on and off, by turns, for the longest ringing there is. */
export const RING_PULSES = Array.from({ length: 60 }, (_, i) => (i % 2 ? 1100 : 900));
