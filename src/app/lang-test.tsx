import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';

/** Takes no part in the app any more. The address still answers. */
export default function LangTest() {
  return (
    <Screen>
      <AppText raw>lang-test disabled</AppText>
    </Screen>
  );
}
