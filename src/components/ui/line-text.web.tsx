import { Children, type ReactNode } from 'react';
import { StyleSheet, Text, type TextProps, type TextStyle } from 'react-native';
import { splitGraphemes } from '@/lib/graphemes';
import { LEFTWARD, RIGHTWARD } from '@/lib/letter-directions';
import type * as Phones from './line-text';
import { useFit } from './use-fit.web';

/** Browsers may draw a text wider than they measure it, by up to this many pixels. */
const ROUNDING = 0.5;

/** How wide "…" is at most, as a part of the font's size. */
const DOTS_WIDTH = 1.1;

/**
 * How much wider Arabic letters are at most where a word ends, as a part of the font's size. The
 * widest are those like "ب".
 */
const END_GROWTH = 0.7;

/**
 * Browsers cut a long line where it ends to the eye. In an Arabic line, that is where a Latin name
 * begins. And a shortened id, "123…789", could get a second ellipsis. So such lines are cut here.
 */
export const LineText: typeof Phones.LineText = (props) =>
  props.ellipsizeMode === 'clip' || isCutRightly(props.children) ? (
    <Text {...props} />
  ) : (
    <CutText {...props} />
  );

/** `false` also if there are elements, as their text isn't known yet. */
function isCutRightly(children: ReactNode): boolean {
  const parts = Children.toArray(children);
  return parts.every((part) => typeof part !== 'object') && isTextCutRightly(parts.join(''));
}

const isTextCutRightly = (text: string): boolean =>
  !(text.includes('…') || (LEFTWARD.test(text) && RIGHTWARD.test(text)));

/**
 * If the text is too long, it becomes invisible, and its beginning is drawn in its place. It still
 * gives the line its width, screen readers read it, and whoever selects and copies gets it.
 */
function CutText({ children, style, ...props }: TextProps) {
  const whole = useFit(showBeginning, children);
  return (
    <Text {...props} style={[style, styles.line]}>
      <Text aria-hidden style={styles.beginning} />
      <Text ref={whole}>{children}</Text>
    </Text>
  );
}

/**
 * React would do this too late: when a page is shown again, people would see its lines uncut for
 * some frames.
 */
function showBeginning(whole: HTMLElement): void {
  const { parentElement: line, previousElementSibling: place } = whole;
  if (!line || !place) return;
  const isLeftToBrowser = isTextCutRightly(whole.textContent);
  const beginning = isLeftToBrowser ? null : beginningOf(whole, line);
  // All lines are measured first. After each change, the browser would lay out the page anew.
  queueMicrotask(() => {
    line.style.textOverflow = isLeftToBrowser ? 'ellipsis' : '';
    whole.style.opacity = beginning ? '0' : '';
    place.replaceChildren(beginning ?? '');
  });
}

/** As much of a text as its line has room for, or `null` if that is all of it. */
function beginningOf(whole: HTMLElement, line: HTMLElement): DocumentFragment | null {
  const { fontSize, paddingLeft, paddingRight } = getComputedStyle(line);
  const padding = Number.parseFloat(paddingLeft) + Number.parseFloat(paddingRight);
  const width = line.getBoundingClientRect().width - padding;
  if (whole.getBoundingClientRect().width <= width + ROUNDING) return null;

  const size = Number.parseFloat(fontSize);
  let room = width - size * DOTS_WIDTH;
  const part = document.createRange();
  const texts = document.createTreeWalker(whole, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as CharacterData;
    part.selectNodeContents(text);
    const taken = widthOf(part);
    if (taken > room) {
      part.setStart(whole, 0);
      part.setEnd(text, endWithin(text, room, size * END_GROWTH));
      return withDots(part);
    }
    room -= taken;
  }
  return null;
}

/**
 * How much of a text has room, in UTF-16 units, without spaces and dots at the end. An Arabic letter
 * needs room for its `growth`, too, as the word will end there.
 */
function endWithin(text: CharacterData, room: number, growth: number): number {
  const part = document.createRange();
  part.selectNodeContents(text);
  let [end, lastLetter] = [0, 0];
  for (const character of splitGraphemes(text.data)) {
    end += character.length;
    part.setEnd(text, end);
    const spare = room - widthOf(part);
    if (spare < 0) break;
    const needed = LEFTWARD.test(character) ? growth : 0;
    if (spare >= needed && !/[\s…]/.test(character)) lastLetter = end;
  }
  return lastLetter;
}

const widthOf = (range: Range): number =>
  [...range.getClientRects()].reduce((sum, { width }) => sum + width, 0);

/** The mark after the dots keeps them beside the last letter, whatever the line's direction is. */
function withDots(range: Range): DocumentFragment {
  const [lastLetter = ''] = range.toString().match(/\p{L}(?=\P{L}*$)/u) ?? [];
  const beginning = range.cloneContents();
  beginning.append(LEFTWARD.test(lastLetter) ? '…\u200F' : '…\u200E');
  return beginning;
}

const styles = StyleSheet.create({
  /** Beside dots of its own, the browser would measure some letters twice. */
  line: { textOverflow: 'clip' } as unknown as TextStyle,
  beginning: { pointerEvents: 'none', position: 'absolute', userSelect: 'none' },
});
