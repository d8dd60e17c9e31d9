import type * as Phones from './gbk';

export const decodeGbk: typeof Phones.decodeGbk = (bytes) => new TextDecoder('gbk').decode(bytes);
