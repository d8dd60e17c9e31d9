import { Toast } from '@/components/ui/toast';
import { useT } from '@/i18n/i18n';
import { useCallNotice } from '@/services/call/device-store/call-notice';

/** Shows short notices from services on every page, for example why a call has ended. */
export function CallTerminationNotice() {
  const t = useT();
  const notice = useCallNotice();
  return notice && <Toast key={notice.id} message={t(notice.text)} kind="err" duration={3000} />;
}
