/** Translation is not available yet. */
export const TranslateButton = (_props: { onPress: () => void }) => null;
