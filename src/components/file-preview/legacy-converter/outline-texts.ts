// PowerPoint up to 2003 keeps titles and body texts in an outline, and the shapes on a slide only
// refer to it ([MS-PPT] 2.4.14.3). The parser loses these texts on every slide that also has a text
// of its own.
import { u16, u32 } from '@/components/file-preview/office-engine/common';
import { openCompoundFile } from '@/components/file-preview/office-engine/compound-file';
import { objectPositions } from '@/components/file-preview/office-engine/ppt';

const SLIDE_START = 1011;
const OUTLINE_REFERENCE = 3998;
const TEXT_START = 3999;
const WIDE_TEXT = 4000;
const NARROW_TEXT = 4008;
const OUTLINE = 4080;
const SHAPE_ID = 0xf00a;
const TEXT_BOX = 0xf00d;
const TITLE_KINDS = [0, 6];

export type OutlineText = { text: string; isTitle: boolean };
type PptRecord = { instance: number; type: number; isContainer: boolean; body: Uint8Array };

/**
 * The outline texts of each slide, in the order of the slides. The keys are the ids of the shapes
 * that show them.
 */
export function outlineTexts(bytes: Uint8Array) {
  const objects = openObjects(bytes);
  const outline = objects.document.find(({ type, instance }) => type === OUTLINE && instance === 0);
  const slides: { objectId: number; texts: OutlineText[] }[] = [];
  for (const { type, body } of outline ? records(outline.body) : []) {
    const texts = slides.at(-1)?.texts;
    const last = texts?.at(-1);
    if (type === SLIDE_START) slides.push({ objectId: u32(body, 0), texts: [] });
    if (type === TEXT_START) texts?.push({ text: '', isTitle: TITLE_KINDS.includes(u32(body, 0)) });
    if (last && type === WIDE_TEXT) last.text = new TextDecoder('utf-16le').decode(body);
    if (last && type === NARROW_TEXT) last.text = new TextDecoder('latin1').decode(body);
  }
  return slides.map(({ objectId, texts }) => {
    const byShape = new Map<number, OutlineText | undefined>();
    let shapeId = 0;
    for (const { type, body } of leaves(objects.contentOf(objectId))) {
      if (type === SHAPE_ID) shapeId = u32(body, 0);
      if (type === OUTLINE_REFERENCE) byShape.set(shapeId, texts[u32(body, 0)]);
    }
    return byShape;
  });
}

/**
 * Reads the objects of a presentation. Each quick save appends changed objects to the file, so the
 * newest version of each one counts.
 */
function openObjects(bytes: Uint8Array) {
  const file = openCompoundFile(bytes);
  const stream = file.read('PowerPoint Document');
  const newest = u32(file.read('Current User'), 16);
  const edits = new Set([newest]);
  for (const at of edits) edits.add(u32(stream, at + 16) || newest);
  const positions = new Map(
    [...edits]
      .reverse()
      .flatMap((at) => [...objectPositions(stream.subarray(u32(stream, at + 20)))]),
  );
  function contentOf(id: number) {
    const [object] = records(stream.subarray(positions.get(id) ?? stream.length));
    return object ? [...records(object.body)] : [];
  }
  return { contentOf, document: contentOf(u32(stream, newest + 24)) };
}

function* leaves(list: Iterable<PptRecord>): Generator<PptRecord> {
  for (const record of list) {
    if (record.isContainer || record.type === TEXT_BOX) yield* leaves(records(record.body));
    else yield record;
  }
}

function* records(bytes: Uint8Array): Generator<PptRecord> {
  for (let at = 0; at + 8 <= bytes.length; at += 8 + u32(bytes, at + 4)) {
    yield {
      instance: u16(bytes, at) >> 4,
      type: u16(bytes, at + 2),
      isContainer: (u16(bytes, at) & 15) === 15,
      body: bytes.subarray(at + 8, at + 8 + u32(bytes, at + 4)),
    };
  }
}
