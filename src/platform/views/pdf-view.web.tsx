import type * as Phones from './pdf-view';

export const hasPdfView: typeof Phones.hasPdfView = false;

export const PdfView: typeof Phones.PdfView = () => null;
