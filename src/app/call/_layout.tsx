import { Stack } from 'expo-router';
import { StatusBar } from 'react-native';
import { CoveredPages } from '@/components/ui/page-modal';
import { CallColors } from '@/theme/call-design';

/** The screens of calls and meetings fade into each other. */
export default function CallLayout() {
  return (
    <CoveredPages value={false}>
      <StatusBar barStyle="light-content" />
      <Stack
        screenOptions={{
          animation: 'fade',
          contentStyle: { backgroundColor: CallColors.bg },
          headerShown: false,
        }}
      />
    </CoveredPages>
  );
}
