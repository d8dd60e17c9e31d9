import { DeviceEventEmitter, Dimensions, Platform } from 'react-native';
// Only for its sensor: the sound of calls has another owner.
import phone from 'react-native-incall-manager';

/**
 * When it is loaded, the package finds out whether Android can turn the display off. That of a tablet
 * or an unfolded phone often can't be, and would stay dim for good.
 */
const { width, height } = Dimensions.get('screen');
const isPhoneSized = Math.min(width, height) < 600;

/**
 * The screen is dark and takes no touches while something is close to it. Gives the function that ends
 * it.
 */
export function guardEar(): () => void {
  if (Platform.OS === 'android' && !isPhoneSized) return () => {};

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
