import { View } from 'react-native';
import type * as Phones from './inert-view';

export const InertView: typeof Phones.InertView = (props) => (
  <View {...props} ref={makeInert} aria-hidden />
);

/** Sets `inert` on the element, because React Native drops the attribute. */
const makeInert = (view: View | null): void => {
  if (view) (view as unknown as HTMLElement).inert = true;
};
