import { DeviceEventEmitter, Dimensions, Platform } from 'react-native';
import phone from 'react-native-incall-manager';

/**
 * Tablets and unfolded phones don't use the proximity sensor: many can't turn the display off but
 * only dim it, and it would stay dim away from the ear.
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

  // `turnScreenOff` darkens the screen while something is near, but for good if the phone has no
  // proximity sensor. So it is only called once the sensor has reported something.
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
