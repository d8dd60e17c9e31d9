import { deviceInfo } from '@/platform/device-info';

/** How the identity's other devices call this one. */
export const deviceLabel = (): string =>
  composeDeviceLabel(deviceInfo.osName, deviceInfo.osVersion, deviceInfo.modelName);

/** The app reports no other. */
export const deviceFormFactor = () => 'DEVICE_FORM_FACTOR_PHONE';

export function composeDeviceLabel(
  osName: string | null,
  osVersion: string | null,
  modelName: string | null,
): string {
  const [name, version, model] = [osName, osVersion, modelName].map((text) => text?.trim());
  // Some phones give the fingerprint of their build where the name belongs.
  const os = name && [/[/:]/.test(name) ? 'Android' : name, version].filter(Boolean).join(' ');
  return [os, model].filter(Boolean).join(' · ') || '设备';
}
