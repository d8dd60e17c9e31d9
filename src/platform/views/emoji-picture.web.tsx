import type * as Phones from './emoji-picture';

/**
 * Uses a plain `img`. React Native's image for browsers consists of three elements and draws each
 * picture twice.
 */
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

/** The bundler imports a picture as an object, the test runner as a string. */
const addressOf = (source: unknown): string =>
  typeof source === 'string' ? source : (source as { uri: string }).uri;
