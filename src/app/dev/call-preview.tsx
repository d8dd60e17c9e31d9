import { ScreenMessage } from '@/components/ui/screen';

/** Switched off: nothing here may touch the calls of whoever follows a link. */
export default function CallPreview() {
  return <ScreenMessage>call-preview disabled</ScreenMessage>;
}
