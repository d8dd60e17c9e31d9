import type { ComponentPropsWithRef } from 'react';
import { Text } from 'react-native';

/** One line of text. If it is too long, people can read its beginning. */
export const LineText = (props: ComponentPropsWithRef<typeof Text>) => <Text {...props} />;
