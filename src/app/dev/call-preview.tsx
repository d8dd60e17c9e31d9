import { ScreenMessage } from '@/components/ui/screen';

/** This page is switched off, because a link to it must not be able to disturb a running call. */
export default function CallPreview() {
  return <ScreenMessage>call-preview disabled</ScreenMessage>;
}
