import { ScannedContactSheet } from '@/components/contacts/scanned-contact-sheet';
import { leaveScanner, useContactScan } from '@/components/contacts/use-contact-scan';
import { QrScanner } from '@/components/ui/qr-scanner';

/** Scans contact cards and group invitations. */
export default function ContactScanScreen() {
  const { stranger, onCode } = useContactScan();
  return (
    <>
      <QrScanner
        hint={stranger ? undefined : '将二维码放入框内，自动识别'}
        onCode={onCode}
        onBack={leaveScanner}
      />
      {stranger && <ScannedContactSheet did={stranger.did} onRescan={stranger.rescan} />}
    </>
  );
}
