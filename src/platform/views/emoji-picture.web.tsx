import type * as Phones from './emoji-picture';

/** The image of React Native for the web would be three elements, and draw each of them twice. */
export const EmojiPicture: typeof Phones.EmojiPicture = ({
  source,
  emoji,
  size,
  sink = 0,
  testID,
}) => (
  <img
    alt={emoji}
    data-testid={testID}
    draggable={false}
    src={addressOf(source)}
    style={{
      height: size,
      objectFit: 'contain',
      verticalAlign: -sink,
      width: size,
    }}
  />
);

/** The bundler gives an object, the test runner a text. */
const addressOf = (source: unknown): string =>
  typeof source === 'string' ? source : (source as { uri: string }).uri;
