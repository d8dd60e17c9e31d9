import { useState } from 'react';
import { StyleSheet } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { AnimatedBottomSheet } from '@/components/ui/animated-bottom-sheet';
import { SheetGrabber } from '@/components/ui/sheet-grabber';
import type { Contact } from '@/services/contacts/contact-types';
import { nameForOthers } from '@/services/contacts/peer-profiles';
import { C, R, S } from '@/theme/tokens';
import { ContactPickerView } from './contact-picker';
import { SendCardSheet } from './send-card-sheet';

interface Props {
  visible: boolean;
  onClose: () => void;
  onSendCard: (did: string, name: string) => void;
}

/** What can be attached to a message. Pictures and files are not available yet, only contacts. */
export const AlbumPicker = ({ visible, ...props }: Props) =>
  visible ? <ContactSheet {...props} /> : null;

function ContactSheet({ onClose, onSendCard }: Omit<Props, 'visible'>) {
  const { bottom } = useSafeAreaInsets();
  const [picked, setPicked] = useState<Contact>();
  const name = picked && nameForOthers(picked.did);

  return (
    <AnimatedBottomSheet
      visible
      backdropColor="rgba(0,0,0,0.35)"
      onBackdropPress={onClose}
      onRequestClose={onClose}
      panelStyle={[styles.panel, { paddingBottom: bottom }]}
    >
      <SheetGrabber style={styles.grabber} />
      <ContactPickerView onPick={setPicked} />
      <SendCardSheet
        did={picked?.did ?? null}
        name={name}
        onCancel={() => setPicked(undefined)}
        onConfirm={() => picked && onSendCard(picked.did, name ?? '')}
      />
    </AnimatedBottomSheet>
  );
}

const styles = StyleSheet.create({
  panel: {
    backgroundColor: C.bgPage,
    borderTopLeftRadius: R.xxl,
    borderTopRightRadius: R.xxl,
    height: '75%',
    overflow: 'hidden',
  },
  grabber: { height: 5, marginVertical: S.md },
});
