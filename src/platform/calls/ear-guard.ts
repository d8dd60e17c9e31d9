import { DeviceEventEmitter, Dimensions, Platform } from 'react-native';
// The app uses only this package's proximity sensor here. `sound-mode` and the call's room control
// the sound.
import phone from 'react-native-incall-manager';

/**
 * The package asks only once, when it is loaded, whether Android can turn the display off. Tablets
 * and unfolded phones often can't, and their screen would stay dim for good.
 */
const { width, height } = Dimensions.get('screen');
const isPhoneSized = Math.min(width, height) < 600;

/**
 * Turns the screen off, and with it touch, while something is close to the phone. Returns the
 * function that ends this.
 */
export function guardEar(): () => void {
  if (Platform.OS === 'android' && !isPhoneSized) return () => {};

  // An iPhone turns its screen off by itself once the sensor runs.
  phone.startProximitySensor();
  if (Platform.OS === 'ios') return () => phone.stopProximitySensor();

  // A device without the sensor never reports anything. Its screen would stay dark for good.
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
