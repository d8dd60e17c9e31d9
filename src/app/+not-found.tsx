/** For addresses whose screens come later. */
export { default } from './coming-soon';
