/** Shown until a screen's code has been fetched. The router's own fallback is an empty page. */
export { CentredSpinner as SuspenseFallback } from './spinner';
