import {
  buildPresentation,
  parseZip,
  RECOMMENDED_ZIP_LIMITS,
  renderSlide,
} from '@aiden0z/pptx-renderer';
import { createElementLimit } from './element-limit';
import { fitToWidth } from './fit-width';
import { disarmLinks, officeDocument } from './office';
import { addStyles, post, root } from './page';
import './search';

// The library's recommended limit for one part would reject a presentation with a short video.
const ZIP_LIMITS = { ...RECOMMENDED_ZIP_LIMITS, maxEntryUncompressedBytes: 100 * 1024 * 1024 };

async function show(): Promise<void> {
  const { buffer } = (await officeDocument()).slice();
  const files = await parseZip(buffer, ZIP_LIMITS);
  allowOneRead(files.slides);
  const presentation = buildPresentation(files);
  const count = createElementLimit();
  const options = { pdfjs: false as const, mediaUrlCache: new Map<string, string>() };
  const slides = presentation.slides.map((slide) => {
    const drawn = renderSlide(presentation, slide, options);
    count(drawn.element.getElementsByTagName('*').length);
    return drawn;
  });
  const elements = slides.map(({ element }) => element);
  root.append(...elements);
  disarmLinks(root);
  await Promise.all(slides.map(({ ready }) => ready));
  fitToWidth(elements);
  post({ type: 'ready' });
}

/**
 * Makes the map throw when a slide is read a second time. The library reads and parses a slide each
 * time the presentation lists it, so a tiny file that lists one slide many times would fill the
 * memory.
 */
function allowOneRead(slides: Map<string, string>): void {
  const unread = new Set(slides.keys());
  const get = slides.get.bind(slides);
  slides.get = (path) => {
    if (slides.has(path) && !unread.delete(path)) throw new Error('A slide is listed twice');
    return get(path);
  };
}

// Search hits get a white background, because slides are often dark. Charts ignore touches, because
// their tooltips would insert the sender's texts as HTML.
addStyles(`
  [_echarts_instance_] { pointer-events: none; }
  .preview-hit { background: #fff; }
  .preview-selected { background: #d6cfe4; }
`);
show().catch(reportPreviewError);
