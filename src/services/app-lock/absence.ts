/** How long a trip into the system's own screens may take without locking. */
const SYSTEM_UI_GRACE_MS = 300_000;

/** Knows since when the app is away, and whether in one of the system's own screens. */
export function createAbsence() {
  let inForeground = true;
  /** 0 for none. */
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

    /** While the app is still away, its return needs the grace. */
    finishSystemUI(): void {
      if (inForeground) endSystemUI();
    },

    endSystemUI,
    forgetDeparture,

    /** Of several departures before a return the first one counts. */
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
