import { useRef } from 'react';
import { Text } from 'react-native';
import type * as Phones from './text-lines';

export const CountedText: typeof Phones.CountedText = ({ onLines, ...props }) => {
  const text = useRef<Text>(null);
  return (
    <Text
      {...props}
      ref={text}
      onLayout={() => onLines(linesOf(text.current as unknown as HTMLElement))}
    />
  );
};

function linesOf(text: HTMLElement): number {
  const { lineHeight, paddingBottom, paddingTop } = getComputedStyle(text);
  const height =
    text.clientHeight - Number.parseFloat(paddingTop) - Number.parseFloat(paddingBottom);
  return Math.round(height / Number.parseFloat(lineHeight));
}
