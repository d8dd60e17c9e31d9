import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';

/**
 * Says only that the language test is switched off. No button leads here, only the page's address.
 */
export default function LangTest() {
  return (
    <Screen>
      <AppText raw>lang-test disabled</AppText>
    </Screen>
  );
}
