import { Children, type ReactNode } from 'react';
import { StyleSheet, Text, type TextProps, type TextStyle } from 'react-native';
import { splitGraphemes } from '@/lib/graphemes';
import { LEFTWARD, RIGHTWARD } from '@/lib/letter-directions';
import type * as Phones from './line-text';
import { useFit } from './use-fit.web';

/** Browsers may draw a text wider than they measure it, by up to this many pixels. */
const ROUNDING = 0.5;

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

/** This isn't left to React, which would draw a line that is shown again some frames later. */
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
  const style = getComputedStyle(line);
  const [size = 0, ...paddings] = [style.fontSize, style.paddingLeft, style.paddingRight].map(
    Number.parseFloat,
  );
  const width = paddings.reduce((rest, by) => rest - by, line.getBoundingClientRect().width);
  if (whole.getBoundingClientRect().width <= width + ROUNDING) return null;

  // No font has dots that are much wider than its size.
  let room = width - size;
  const part = document.createRange();
  const texts = document.createTreeWalker(whole, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as CharacterData;
    part.selectNodeContents(text);
    const taken = widthOf(part);
    if (taken > room) {
      part.setStart(whole, 0);
      part.setEnd(text, endWithin(text, room, size));
      return withDots(part);
    }
    room -= taken;
  }
  return null;
}

/** How much of a text has room, in UTF-16 units, without spaces and dots at the end. */
function endWithin(text: CharacterData, room: number, size: number): number {
  const part = document.createRange();
  part.selectNodeContents(text);
  let [end, lastLetter] = [0, 0];
  for (const character of splitGraphemes(text.data)) {
    end += character.length;
    part.setEnd(text, end);
    const width = widthOf(part);
    if (width > room) break;
    // At the end, Arabic letters have another form, which may be wider.
    const growth = LEFTWARD.test(character) ? size / 2 : 0;
    if (width + growth <= room && !/[\s…]/.test(character)) lastLetter = end;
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
