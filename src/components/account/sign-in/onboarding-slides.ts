import type { ImageSourcePropType } from 'react-native';
import login from '@/assets/images/onboarding/onboard-1-login.png';
import privateChat from '@/assets/images/onboarding/onboard-2-private.png';
import identity from '@/assets/images/onboarding/onboard-3-identity.png';
import multidevice from '@/assets/images/onboarding/onboard-4-multidevice.png';

export interface OnboardingSlide {
  key: string;
  image: ImageSourcePropType;
  title: string;
  sub: string;
}

export const ONBOARDING_SLIDES: readonly OnboardingSlide[] = [
  {
    key: 'login',
    image: login,
    title: '一键登陆',
    sub: '第三方授权，免记助记词，一步创建身份',
  },
  {
    key: 'private',
    image: privateChat,
    title: '私密对话',
    sub: '端到端加密，每次对话，只有你和他看得见',
  },
  {
    key: 'identity',
    image: identity,
    title: '身份自主',
    sub: '去中心化，数据和身份，由自己掌控',
  },
  {
    key: 'multidevice',
    image: multidevice,
    title: '多端同步',
    sub: '换机不丢，扫码登录，聊天始终多端同步',
  },
];
