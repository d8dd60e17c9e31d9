import { type ComponentProps, useState } from 'react';
import { StyleSheet, Text, View } from 'react-native';
import { splitGraphemes } from '@/lib/graphemes';
import { AppText } from './app-text';
import type * as Phones from './middle-cut-text';
import { useFit } from './use-fit.web';

/** Browsers may draw a text wider than they measure it, by up to this many pixels. */
const ROUNDING = 0.5;

/** How much of a text's end stays, in UTF-16 units, so that similar names can be told apart. */
const SHORTEST_END = 6;

type Highlight = ComponentProps<typeof Phones.MiddleCutText>['highlight'];

interface Shorter {
  start: string;
  end: string;
  /** How many pixels of the line the shortened text leaves empty. */
  spareWidth: number;
}

/**
 * Browsers can shorten a line only at its end. So a text that is too long is made invisible, and a
 * shorter one is drawn in its place. The shorter one is a single text: two separate halves of an
 * Arabic name would stand in the wrong order.
 */
export const MiddleCutText: typeof Phones.MiddleCutText = ({ children, style, highlight }) => {
  const render = highlight?.render ?? ((part: string) => part);
  const [shorter, setShorter] = useState<Shorter | null>(null);
  const whole = useFit((element) => setShorter(shortened(children, element, highlight)), children);

  return (
    <View style={styles.line}>
      <AppText
        raw
        ref={whole}
        ellipsizeMode="clip"
        numberOfLines={1}
        style={[style, styles.whole, shorter !== null && styles.invisible]}
      >
        {render(children)}
      </AppText>
      {shorter !== null && (
        <AppText
          raw
          aria-hidden
          ellipsizeMode="clip"
          numberOfLines={1}
          style={[style, styles.shorter]}
        >
          {render(shorter.start)}
          {/*
           * The spare pixels are put around the dots. At the end of the line they would look like a
           * space before the file extension that `FileNameText` draws after this text.
           */}
          <Text style={{ paddingHorizontal: shorter.spareWidth / 2 }}>…</Text>
          {render(shorter.end)}
        </AppText>
      )}
    </View>
  );
};

/**
 * The text without its middle, or `null` if the element has room for the whole text. If the middle
 * has the highlighted word, other parts are left out instead.
 */
function shortened(text: string, element: HTMLElement, highlight?: Highlight): Shorter | null {
  if (element.scrollWidth <= element.clientWidth) return null;
  const paper = document.createElement('canvas').getContext('2d');
  if (!paper) return null;
  const { fontFamily, fontSize, fontWeight, width } = getComputedStyle(element);
  paper.font = highlight
    ? `bold ${fontSize} ${highlight.font}`
    : `${fontWeight} ${fontSize} ${fontFamily}`;

  const widthOf = (part: string): number => paper.measureText(part).width;

  /** Leaves out as few characters as possible, at the given position or in the middle. */
  function cut(characters: string[], position?: number): Shorter {
    const without = (count: number): Shorter => {
      const from = position ?? Math.ceil((characters.length - count) / 2);
      const start = characters.slice(0, from).join('');
      const end = characters.slice(from + count).join('');
      const spareWidth = [start, '…', end].reduce(
        (spare, part) => spare - widthOf(part),
        Number.parseFloat(width) - ROUNDING,
      );
      return { start, end, spareWidth };
    };
    let [least, most] = [1, characters.length];
    while (least < most) {
      const count = Math.floor((least + most) / 2);
      if (without(count).spareWidth >= 0) most = count;
      else least = count + 1;
    }
    return without(least);
  }

  const characters = [...splitGraphemes(text)];
  const inMiddle = cut(characters);
  if (!highlight?.word) return inMiddle;
  const { word } = highlight;
  const wordStart = [...splitGraphemes(text.slice(0, text.indexOf(word)))].length;
  const wordEnd = wordStart + [...splitGraphemes(word)].length;
  const cuts = [
    inMiddle,
    cut(characters, wordEnd),
    cut(characters, 0),
    // Without what comes before the word, and cut again after it.
    cut(['…', ...characters.slice(wordStart)], wordEnd - wordStart + 1),
  ];
  const isGood = ({ start, end }: Shorter) =>
    end.length >= SHORTEST_END && (start.includes(word) || end.includes(word));
  return cuts.find(isGood) ?? inMiddle;
}

const styles = StyleSheet.create({
  line: { flexDirection: 'row', flexShrink: 1, minWidth: 0 },
  whole: { flexShrink: 1, minWidth: 0 },
  invisible: { opacity: 0 },
  /** Whoever selects and copies gets the whole text, once. */
  shorter: {
    ...{ left: 0, position: 'absolute', right: 0, top: 0 },
    ...{ pointerEvents: 'none', userSelect: 'none' },
  },
});
