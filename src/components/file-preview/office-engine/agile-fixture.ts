import { createCipheriv, createHash, randomBytes } from 'node:crypto';
import { CFB } from '@e965/xlsx';

const ROUNDS = 1000;
const SEGMENT_BYTES = 4096;

/** Encrypts a document like current versions of Office. */
export function lockAgile(plain: Uint8Array, password: string): Uint8Array {
  const sha512 = (...parts: Uint8Array[]) =>
    createHash('sha512').update(Buffer.concat(parts)).digest();
  const number = (value: number) => {
    const bytes = Buffer.alloc(4);
    bytes.writeUInt32LE(value);
    return bytes;
  };
  const encrypted = (bytes: Uint8Array, key: Uint8Array, iv: Uint8Array) => {
    const padded = Buffer.concat([bytes, Buffer.alloc(-bytes.length & 15)]);
    const cipher = createCipheriv('aes-256-cbc', key, iv).setAutoPadding(false);
    return Buffer.concat([cipher.update(padded), cipher.final()]);
  };

  const [salt, keySalt, secret, check] = [16, 16, 32, 16].map((length) => randomBytes(length)) as [
    ...[Buffer, Buffer, Buffer, Buffer],
  ];
  let base = sha512(salt, Buffer.from(password, 'utf16le'));
  for (let round = 0; round < ROUNDS; round++) base = sha512(number(round), base);
  const wrapped = (bytes: Uint8Array, purpose: string) => {
    const key = sha512(base, Buffer.from(purpose, 'hex')).subarray(0, 32);
    return encrypted(bytes, key, salt).toString('base64');
  };

  const cipher = `cipherAlgorithm="AES" cipherChaining="ChainingModeCBC" hashAlgorithm="SHA512"
    saltSize="16" blockSize="16" keyBits="256" hashSize="64"`;
  const info = `<encryption xmlns="http://schemas.microsoft.com/office/2006/encryption"
    xmlns:p="http://schemas.microsoft.com/office/2006/keyEncryptor/password">
    <keyData ${cipher} saltValue="${keySalt.toString('base64')}"/><keyEncryptors><keyEncryptor>
    <p:encryptedKey spinCount="${ROUNDS}" ${cipher} saltValue="${salt.toString('base64')}"
      encryptedVerifierHashInput="${wrapped(check, 'fea7d2763b4b9e79')}"
      encryptedVerifierHashValue="${wrapped(sha512(check), 'd7aa0f6d3061344e')}"
      encryptedKeyValue="${wrapped(secret, '146e0be7abacd0d6')}"/>
    </keyEncryptor></keyEncryptors></encryption>`;
  const content: Buffer[] = [number(plain.length), number(0)];
  for (let at = 0; at < plain.length; at += SEGMENT_BYTES) {
    const iv = sha512(keySalt, number(at / SEGMENT_BYTES)).subarray(0, 16);
    content.push(encrypted(plain.subarray(at, at + SEGMENT_BYTES), secret, iv));
  }

  const file = CFB.utils.cfb_new();
  const version = Buffer.from('0400040040000000', 'hex');
  CFB.utils.cfb_add(file, '/EncryptionInfo', Buffer.concat([version, Buffer.from(info)]));
  CFB.utils.cfb_add(file, '/EncryptedPackage', Buffer.concat(content));
  return new Uint8Array(CFB.write(file, { type: 'buffer' }) as Buffer);
}
