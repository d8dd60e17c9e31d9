export interface BootStep {
  name: string;
  /** Milliseconds of the device clock. */
  t: number;
}

/** The start of the process, as near as a script can tell. */
export const BOOT_T = Date.now();

const steps: BootStep[] = [];

/** The first mark of a name holds. */
export function markBootStep(name: string): void {
  if (!steps.some((step) => step.name === name)) steps.push({ name, t: Date.now() });
}

export const getBootSteps = (): BootStep[] => steps.map((step) => ({ ...step }));
