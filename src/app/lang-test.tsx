import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';

/** Only an address leads here, and it says no more than this. */
export default function LangTest() {
  return (
    <Screen>
      <AppText raw>lang-test disabled</AppText>
    </Screen>
  );
}
