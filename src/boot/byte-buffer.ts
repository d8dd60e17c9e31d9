import { Buffer } from 'react-native-quick-crypto';

Object.assign(globalThis, { Buffer: globalThis.Buffer ?? Buffer });
