/** Keeps the screen on during calls. There are none yet. */
export const CallScreenAwake = () => null;
