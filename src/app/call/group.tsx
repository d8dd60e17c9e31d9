import { lazyCallScreen } from '@/components/call/lazy-call-screen';

export default lazyCallScreen(({ GroupCallScreen }) => GroupCallScreen);
