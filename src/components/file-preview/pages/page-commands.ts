// Scripts that the app runs in a document page. Each ends with `true`, because iPhones log a
// warning about results that they can't pass to the app, such as promises.

export const zoomCommand = (percent: number): string => `previewZoom(${percent / 100}); true;`;

export const goToCommand = (place: unknown): string =>
  `previewGoTo(${JSON.stringify(place)}); true;`;

export const findCommand = (query: string): string =>
  `previewFind(${JSON.stringify(query)}); true;`;

export const moveCommand = (delta: 1 | -1): string => `previewMove(${delta}); true;`;

export const passwordCommand = (answer: { request: number; password: string }): string =>
  `globalThis.previewPassword?.(${JSON.stringify(answer)}); true;`;

export const disposeCommand = 'globalThis.previewDispose?.(); true;';
