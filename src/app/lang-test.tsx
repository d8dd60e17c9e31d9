import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';

/** A page that is switched off. No button leads here, only its address. */
export default function LangTest() {
  return (
    <Screen>
      <AppText raw>lang-test disabled</AppText>
    </Screen>
  );
}
