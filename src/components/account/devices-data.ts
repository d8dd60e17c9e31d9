import { serverTimeNow } from '@/core/server-clock';
import { t } from '@/i18n/i18n';
import { loadDeviceSession } from '@/services/e2ee/device-session';
import { storeListDevices } from '@/services/store/device-roster';
import { createDevices, type DeviceFact, deviceName, lastSeenText } from './device-facts';

export { DEVICE_LIMIT } from './device-facts';

export interface DeviceListItem
  extends Pick<DeviceFact, 'id' | 'current' | 'online' | 'signerPub'> {
  name: string;
  system?: string;
  kind: 'desktop' | 'web' | 'phone';
  lastSeen: string;
}

const readFacts = createDevices({ loadDeviceSession, storeListDevices, serverTimeNow });

export async function loadDevices(): Promise<DeviceListItem[]> {
  return (await readFacts()).map(itemOf);
}

function itemOf({ deviceLabel, formFactor, ...fact }: DeviceFact): DeviceListItem {
  const { id, current, online, signerPub } = fact;
  const label = deviceLabel?.trim() || t('设备 {id}…', { id: id.slice(0, 6) });
  const [text, n = 0] = lastSeenText(fact, serverTimeNow());
  return {
    ...{ id, current, online, signerPub },
    ...deviceName(label),
    kind: KINDS.get(String(formFactor)) ?? 'phone',
    lastSeen: t(text, { n }),
  };
}

/** The kinds of devices by their form factor, which the store gives as a number or as text. */
const KINDS = new Map<string, DeviceListItem['kind']>([
  ['2', 'desktop'],
  ['DEVICE_FORM_FACTOR_DESKTOP', 'desktop'],
  ['3', 'web'],
  ['DEVICE_FORM_FACTOR_WEB', 'web'],
]);
