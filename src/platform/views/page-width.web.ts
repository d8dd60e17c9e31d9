import type * as Phones from './page-width';

export const pageWidth: typeof Phones.pageWidth = () =>
  document.getElementById('root')?.clientWidth ?? window.innerWidth;
