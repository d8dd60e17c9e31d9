export interface BootStep {
  name: string;
  /** When the step was reached, in milliseconds of the device's clock. */
  t: number;
}

/** The start of the process, as exactly as a script can know it. */
export const BOOT_T = Date.now();

const steps: BootStep[] = [];

/** Notes when a step of the start was reached. If a name is marked twice, the first time counts. */
export function markBootStep(name: string): void {
  if (!steps.some((step) => step.name === name)) steps.push({ name, t: Date.now() });
}

export const getBootSteps = (): BootStep[] => steps.map((step) => ({ ...step }));
