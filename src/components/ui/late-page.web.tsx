/** In place of the router's own, which is an empty page: shown until a screen has been fetched. */
export { CentredSpinner as SuspenseFallback } from './spinner';
