import { Toast } from '@/components/ui/toast';
import { useT } from '@/i18n/i18n';
import { useCallNotice } from '@/services/call/store/call-notice';

/** Says above every page why a call broke off, or what else has become of it. */
export function CallTerminationNotice() {
  const t = useT();
  const notice = useCallNotice();
  return notice && <Toast key={notice.id} message={t(notice.text)} kind="err" duration={3000} />;
}
