/**
 * The vibration pattern of an incoming call: milliseconds on and off by turns, long enough for the
 * longest ringing.
 */
export const RING_PULSES = Array.from({ length: 60 }, (_, i) => (i % 2 ? 1100 : 900));
