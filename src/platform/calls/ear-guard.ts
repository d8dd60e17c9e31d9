import { DeviceEventEmitter, Platform } from 'react-native';
// Only for its sensor: the sound of calls has another owner.
import phone from 'react-native-incall-manager';

/**
 * The screen is dark and takes no touches while something is close to it. Gives the function that ends
 * it.
 */
export function guardEar(): () => void {
  // All that an iPhone needs.
  phone.startProximitySensor();
  if (Platform.OS === 'ios') return () => phone.stopProximitySensor();

  // A device without the sensor reports nothing, and would go dark for good.
  let hasSensor = false;
  const reports = DeviceEventEmitter.addListener('Proximity', () => {
    hasSensor = true;
    phone.turnScreenOff();
  });
  return () => {
    reports.remove();
    phone.stopProximitySensor();
    if (hasSensor) phone.turnScreenOn();
  };
}
