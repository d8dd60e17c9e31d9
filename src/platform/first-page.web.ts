import type * as Phones from './first-page';

export const firstPageShown: typeof Phones.firstPageShown = async () => {
  // What has just been drawn asks for its fonts and pictures now.
  await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
  await Promise.allSettled([
    document.fonts.ready,
    ...[...document.images].map((image) => image.decode()),
  ]);
};
