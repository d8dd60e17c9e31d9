import { primitives } from '@/platform/primitives';
import { ready } from '@/platform/primitives/libsodium';
import { sealMedia } from '@/services/crypto';
import { compare } from './measure.ts';

await ready;

const picture = primitives.randomBytes(8 * 1024 * 1024);
const key = primitives.randomBytes(32);
const nonce = primitives.randomBytes(24);

await compare('encrypt 8 MiB of media, with its digest', {
  atMost: 1.1,
  rounds: 60,
  work: () => sealMedia(picture),
  yardstick: () => primitives.sha256(primitives.xchacha20poly1305.seal(picture, { key, nonce })),
});
