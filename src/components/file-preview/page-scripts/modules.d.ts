// Modules that come without types. Those named "parser" can only be found by the build of the page
// scripts.
declare module '@extend-ai/react-docx/docx_wasm_bg.wasm' {
  const bytes: Uint8Array;
  export default bytes;
}

declare module '@extend-ai/react-pptx/pptx_wasm_bg.wasm' {
  const bytes: Uint8Array;
  export default bytes;
}

declare module '@extend-ai/react-docx/parser' {
  export function initWasm(wasm: Uint8Array): Promise<void>;
  export function wasmParseDocx(bytes: Uint8Array): Promise<unknown>;
  export function wasmPackageToArrayBuffer(parts: unknown): Promise<ArrayBuffer>;
}

declare module '@extend-ai/react-pptx/parser' {
  import type { PresentationDocument } from '@extend-ai/react-pptx';

  export function initWasm(wasm: Uint8Array): Promise<void>;
  export function parsePresentation(bytes: Uint8Array): Promise<PresentationDocument>;
}

declare module 'pdfjs-dist/legacy/build/pdf.worker.mjs';
declare module '@e965/xlsx/dist/cpexcel.full.mjs';
