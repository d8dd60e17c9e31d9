import { StyleSheet, View } from 'react-native';
import { C } from '@/theme/tokens';
import { FailBang } from './fail-bang';

export const FAIL_DISC_SIZE = 16;

/** Marks a message that couldn't be sent, and its chat in the chat list. */
export const FailDisc = () => (
  <View style={styles.disc}>
    <FailBang h={7.78} />
  </View>
);

const styles = StyleSheet.create({
  disc: {
    alignItems: 'center',
    backgroundColor: C.danger,
    borderRadius: FAIL_DISC_SIZE / 2,
    height: FAIL_DISC_SIZE,
    justifyContent: 'center',
    width: FAIL_DISC_SIZE,
  },
});
