import { deviceInfo } from '@/platform/device-info';

/** The name under which the user's other devices list this one. */
export const deviceLabel = (): string =>
  composeDeviceLabel(deviceInfo.osName, deviceInfo.osVersion, deviceInfo.modelName);

/** The kind of device that is published for this one. It is "phone" even in a browser. */
export const deviceFormFactor = () => 'DEVICE_FORM_FACTOR_PHONE';

export function composeDeviceLabel(
  osName: string | null,
  osVersion: string | null,
  modelName: string | null,
): string {
  const [name, version, model] = [osName, osVersion, modelName].map((text) => text?.trim());
  // Some phones return their build fingerprint instead of the name of the system.
  const os = name && [/[/:]/.test(name) ? 'Android' : name, version].filter(Boolean).join(' ');
  return [os, model].filter(Boolean).join(' · ') || '设备';
}
