/**
 * How long the user may stay in a system screen, such as the photo picker, even if the app would
 * normally lock earlier.
 */
const SYSTEM_UI_GRACE_MS = 300_000;

/** Remembers when the user left the app, and whether for a system screen that the app opened. */
export function createAbsence() {
  let inForeground = true;
  /** 0 if the user hasn't left the app. */
  let departedAt = 0;
  let graceUntil = 0;

  function endSystemUI(): void {
    graceUntil = 0;
  }

  function forgetDeparture(): void {
    departedAt = 0;
  }

  return {
    beginSystemUI(now: number): void {
      graceUntil = now + SYSTEM_UI_GRACE_MS;
    },

    /**
     * Call this when a system screen has closed. The longer time limit for system screens stays
     * until the app is in front again. Otherwise the user's return would lock the app.
     */
    finishSystemUI(): void {
      if (inForeground) endSystemUI();
    },

    endSystemUI,
    forgetDeparture,

    /**
     * Notes that the user has left the app. If the phone reports that several times before they
     * return, the first time counts. `counts` is false if the app is locked already, or has no
     * lock.
     */
    leave(now: number, counts: boolean): void {
      inForeground = false;
      if (counts && departedAt === 0) departedAt = now;
    },

    comeBack(now: number): { departedAt: number; guarded: boolean } {
      const absence = { departedAt, guarded: departedAt <= now && now < graceUntil };
      inForeground = true;
      forgetDeparture();
      endSystemUI();
      return absence;
    },
  };
}
