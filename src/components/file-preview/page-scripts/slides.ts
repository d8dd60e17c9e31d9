import {
  buildPresentation,
  parseZip,
  RECOMMENDED_ZIP_LIMITS,
  renderSlide,
} from '@aiden0z/pptx-renderer';
import { fitToWidth } from './fit-width';
import { disarmLinks, officeDocument } from './office';
import { addStyles, post, root } from './page';
import './search';

// The recommended limit for one part would refuse a presentation with a short video.
const ZIP_LIMITS = { ...RECOMMENDED_ZIP_LIMITS, maxEntryUncompressedBytes: 100 * 1024 * 1024 };

async function show(): Promise<void> {
  const { buffer } = (await officeDocument()).slice();
  const presentation = buildPresentation(await parseZip(buffer, ZIP_LIMITS));
  const options = { pdfjs: false as const, mediaUrlCache: new Map<string, string>() };
  const slides = presentation.slides.map((slide) => renderSlide(presentation, slide, options));
  const elements = slides.map(({ element }) => element);
  root.append(...elements);
  disarmLinks(root);
  await Promise.all(slides.map(({ ready }) => ready));
  fitToWidth(elements);
  post({ type: 'ready' });
}

// Slides are often dark. A chart would show the sender's names as markup to whoever touches it.
addStyles(`
  [_echarts_instance_] { pointer-events: none; }
  .preview-hit { background: #fff; }
  .preview-selected { background: #d6cfe4; }
`);
show().catch(reportPreviewError);
