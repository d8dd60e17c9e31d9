import { CryptoError } from './errors';
import { randomBytes } from './primitives';

const MAX_SHARES = 255;

/**
 * One share of a secret. Each byte of the secret is the value of its own polynomial at 0, and a
 * share contains the values of all polynomials at `x`.
 */
export interface ShamirShare {
  /** The number of the share, from 1 to 255. */
  x: number;
  y: Uint8Array;
}

/** Splits a secret into `n` shares. Any `k` of them restore it. Fewer reveal nothing about it. */
export function shamirSplit(secret: Uint8Array, k: number, n: number): ShamirShare[] {
  const whole = Number.isInteger(k) && Number.isInteger(n);
  if (!whole || k < 1 || k > n || n > MAX_SHARES) {
    throw new CryptoError('INVALID_INPUT', `非法 (k,n)=(${k},${n})：需 1 ≤ k ≤ n ≤ 255。`);
  }
  if (secret.length === 0) throw new CryptoError('INVALID_INPUT', 'secret 不能为空。');

  const polynomials = Array.from(secret, (byte) => [byte, ...randomBytes(k - 1)]);
  return Array.from({ length: n }, (_, index) => {
    const x = index + 1;
    return { x, y: Uint8Array.from(polynomials, (coefficients) => valueAt(x, coefficients)) };
  });
}

const valueAt = (x: number, coefficients: number[]): number =>
  coefficients.reduceRight((sum, coefficient) => multiply(sum, x) ^ coefficient, 0);

/**
 * Restores the secret. With too few shares, or shares of another secret, the result is wrong
 * without an error.
 */
export function shamirCombine(shares: ShamirShare[]): Uint8Array {
  const [first] = shares;
  if (!first) throw new CryptoError('INVALID_INPUT', '至少需要一片分片。');
  if (shares.some(({ y }) => y.length !== first.y.length)) {
    throw new CryptoError('INVALID_INPUT', '各分片长度必须一致。');
  }
  if (new Set(shares.map(({ x }) => x)).size !== shares.length) {
    throw new CryptoError('INVALID_INPUT', '分片求值点 x 必须互异。');
  }

  const secret = new Uint8Array(first.y.length);
  for (const { x, y } of shares) {
    const weight = weightAtZero(
      x,
      shares.map((share) => share.x).filter((other) => other !== x),
    );
    y.forEach((byte, index) => {
      secret[index] = (secret[index] as number) ^ multiply(byte, weight);
    });
  }
  return secret;
}

/** The value of the Lagrange basis polynomial for `x` at 0. */
const weightAtZero = (x: number, others: number[]): number =>
  others.reduce((weight, other) => multiply(weight, divide(other, x ^ other)), 1);

// Arithmetic in GF(256) with the polynomial x^8 + x^4 + x^3 + x + 1. Addition is XOR. Every element
// except 0 is a power of 3, so products can be calculated by adding logarithms.
const ORDER = 255;
const powers = new Uint8Array(ORDER);
const logarithms = new Uint8Array(ORDER + 1);

for (let exponent = 0, power = 1; exponent < ORDER; exponent++) {
  powers[exponent] = power;
  logarithms[power] = exponent;
  const doubled = (power << 1) ^ (power & 0x80 ? 0x11b : 0);
  power ^= doubled;
}

const multiply = (a: number, b: number): number =>
  a === 0 || b === 0 ? 0 : powerOfThree(logarithm(a) + logarithm(b));

const divide = (a: number, b: number): number =>
  a === 0 ? 0 : powerOfThree(logarithm(a) + ORDER - logarithm(b));

const powerOfThree = (exponent: number): number => powers[exponent % ORDER] as number;

const logarithm = (element: number): number => logarithms[element] as number;
