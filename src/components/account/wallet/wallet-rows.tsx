import { AUTH_ICON_GLYPH, AuthRow } from '@/components/account/sign-in/auth-rows';
import { WALLETS } from './wallets';

export const WalletRows = ({ onPress }: { onPress: (walletId: string) => void }) =>
  WALLETS.map(({ id, name, icon: Icon, qr }, index) => (
    <AuthRow
      key={id}
      icon={<Icon size={AUTH_ICON_GLYPH} />}
      title={name}
      right={qr ? 'qr' : 'arrow'}
      isLast={index === WALLETS.length - 1}
      onPress={() => onPress(id)}
    />
  ));
