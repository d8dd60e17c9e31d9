import { Dimensions } from 'react-native';

/**
 * The current width of the app's pages. In a wide browser window they are a column in the middle.
 */
export const pageWidth = (): number => Dimensions.get('window').width;
