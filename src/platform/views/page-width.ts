import { Dimensions } from 'react-native';

/** Width of the app's pages now. A wide browser window shows them in a column in its middle. */
export const pageWidth = (): number => Dimensions.get('window').width;
