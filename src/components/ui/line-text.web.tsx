import { Children, type ReactNode, useRef, useState } from 'react';
import { StyleSheet, Text, type TextProps, type TextStyle } from 'react-native';
import { splitGraphemes } from '@/lib/graphemes';
import { LEFTWARD, RIGHTWARD } from '@/lib/letter-directions';
import type * as Phones from './line-text';
import { useFit } from './use-fit.web';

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
 * gives the line its width, and screen readers read it.
 */
function CutText({ children, style, onLayout, ...props }: TextProps) {
  const whole = useRef<Text>(null);
  const [beginning, setBeginning] = useState<DocumentFragment | null>(null);

  function fit(): void {
    const element = whole.current as unknown as HTMLElement | null;
    if (element) setBeginning(beginningOf(element));
  }
  useFit(fit, children);

  return (
    <Text
      {...props}
      onLayout={(event) => {
        fit();
        onLayout?.(event);
      }}
      style={[style, beginning && styles.clipped]}
    >
      {beginning && (
        <Text
          aria-hidden
          ref={(text) => {
            const element = text as unknown as HTMLElement | null;
            element?.replaceChildren(beginning.cloneNode(true));
          }}
          style={styles.beginning}
        />
      )}
      <Text ref={whole} style={beginning && styles.invisible}>
        {children}
      </Text>
    </Text>
  );
}

/** As much of a text as its line has room for, or `null` if that is all of it. */
function beginningOf(whole: HTMLElement): DocumentFragment | null {
  const line = whole.parentElement;
  if (!line || isTextCutRightly(whole.textContent) || line.scrollWidth <= line.clientWidth) {
    return null;
  }
  // No font has dots that are wider than its size.
  const { fontSize: dots, paddingLeft, paddingRight } = getComputedStyle(line);
  let room = [dots, paddingLeft, paddingRight].reduce(
    (rest, taken) => rest - Number.parseFloat(taken),
    line.getBoundingClientRect().width,
  );

  const part = document.createRange();
  const texts = document.createTreeWalker(whole, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as CharacterData;
    part.selectNodeContents(text);
    const width = widthOf(part);
    if (width > room) {
      part.setStart(whole, 0);
      part.setEnd(text, endWithin(text, room));
      return withDots(part);
    }
    room -= width;
  }
  return null;
}

/** How much of a text has room, in UTF-16 units, without spaces and dots at the end. */
function endWithin(text: CharacterData, room: number): number {
  const part = document.createRange();
  part.selectNodeContents(text);
  let [end, lastLetter] = [0, 0];
  for (const character of splitGraphemes(text.data)) {
    end += character.length;
    part.setEnd(text, end);
    if (widthOf(part) > room) break;
    if (!/[\s…]/.test(character)) lastLetter = end;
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
  clipped: { textOverflow: 'clip' } as unknown as TextStyle,
  beginning: { position: 'absolute' },
  invisible: { opacity: 0 },
});
