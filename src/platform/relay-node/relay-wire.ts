/**
 * The wire format of the relay protocols: protobuf records, written by hand.
 *
 * Each record is declared once, as a table of its fields. Its type, `encode` and `decode` follow
 * from the table. As in proto3, a missing field has the zero value of its type, and unknown
 * fields are skipped.
 */
import { concat } from 'uint8arrays/concat';

export const PROTOCOLS = {
  lightPush: '/vac/waku/lightpush/3.0.0',
  lightPushLegacy: '/vac/waku/lightpush/2.0.0-beta1',
  filterSubscribe: '/vac/waku/filter-subscribe/2.0.0-beta1',
  filterPush: '/vac/waku/filter-push/2.0.0-beta1',
  metadata: '/vac/waku/metadata/1.0.0',
} as const;

/** The encoded value of a field: a number or bytes. */
type Wire = bigint | Uint8Array;

/** How values of one type are written and read. */
interface Type<T> {
  readonly zero: T;
  write(value: T): Wire[];
  /** `before` is the field's value so far. A list grows each time its field occurs. */
  read(wire: Wire, before: T): T;
}

type Fields<T> = { readonly [K in keyof T]: readonly [number: number, type: Type<T[K]>] };

interface RecordType<T> extends Type<T> {
  encode(value: Partial<T>): Uint8Array;
  decode(data: Uint8Array): T;
}

function writeVarint(value: bigint): Uint8Array {
  const out: number[] = [];
  for (; value > 0x7fn; value >>= 7n) out.push(Number(value & 0x7fn) | 0x80);
  out.push(Number(value));
  return Uint8Array.from(out);
}

function* readFields(data: Uint8Array): Generator<[number: number, value: Wire]> {
  let at = 0;
  const take = (length: number): Uint8Array => {
    if (at + length > data.length) throw new Error('record is cut short');
    at += length;
    return data.subarray(at - length, at);
  };
  const varint = (): bigint => {
    let value = 0n;
    for (let shift = 0n; shift < 70n; shift += 7n) {
      const [byte = 0] = take(1);
      value |= BigInt(byte & 0x7f) << shift;
      if (byte < 0x80) return BigInt.asUintN(64, value);
    }
    throw new Error('record has an overlong number');
  };
  while (at < data.length) {
    const key = Number(varint());
    const number = key >>> 3;
    switch (key & 7) {
      case 0:
        yield [number, varint()];
        break;
      case 1:
        yield [number, take(8)];
        break;
      case 2:
        yield [number, take(Number(varint()))];
        break;
      case 5:
        yield [number, take(4)];
        break;
      default:
        throw new Error('record has a field of unknown kind');
    }
  }
}

const numeric = <T>(write: (value: T) => bigint, read: (wire: bigint) => T): Type<T> => ({
  zero: read(0n),
  write: (value) => [write(value)],
  read(wire) {
    if (typeof wire !== 'bigint') throw new Error('record has bytes in place of a number');
    return read(wire);
  },
});

const binary = <T>(write: (value: T) => Uint8Array, read: (wire: Uint8Array) => T): Type<T> => ({
  zero: read(new Uint8Array()),
  write: (value) => [write(value)],
  read(wire) {
    if (typeof wire === 'bigint') throw new Error('record has a number in place of bytes');
    return read(wire);
  },
});

const uint32 = numeric<number>(BigInt, Number);
const bool = numeric<boolean>(BigInt, Boolean);
const sint64 = numeric<bigint>(
  (value) => BigInt.asUintN(64, (value << 1n) ^ (value >> 63n)),
  (wire) => (wire >> 1n) ^ -(wire & 1n),
);
const bytes = binary<Uint8Array>(
  (value) => value,
  (wire) => wire,
);
const string = binary<string>(
  (value) => new TextEncoder().encode(value),
  (wire) => new TextDecoder().decode(wire),
);
const list = <T>(item: Type<T>): Type<T[]> => ({
  zero: [],
  write: (values) => values.flatMap((value) => item.write(value)),
  read: (wire, before) => [...before, item.read(wire, item.zero)],
});

function record<T extends object>(fields: Fields<T>): RecordType<T> {
  const names = Object.keys(fields) as (keyof T)[];
  const byNumber = new Map(names.map((name) => [fields[name][0], name]));

  const encode = (value: Partial<T>): Uint8Array => {
    const out: Uint8Array[] = [];
    for (const name of names) {
      const [number, type] = fields[name];
      const given = value[name];
      if (given === undefined) continue;
      for (const wire of type.write(given)) {
        const key = BigInt(number) << 3n;
        if (typeof wire === 'bigint') out.push(writeVarint(key), writeVarint(wire));
        else out.push(writeVarint(key | 2n), writeVarint(BigInt(wire.length)), wire);
      }
    }
    return concat(out);
  };

  const decode = (data: Uint8Array): T => {
    const value = Object.fromEntries(names.map((name) => [name, fields[name][1].zero])) as T;
    for (const [number, wire] of readFields(data)) {
      const name = byNumber.get(number);
      if (name !== undefined) value[name] = fields[name][1].read(wire, value[name]);
    }
    return value;
  };

  return { ...binary<T>(encode, decode), encode, decode };
}

export type ValueOf<R> = R extends RecordType<infer T> ? T : never;

export const Message = record({
  payload: [1, bytes],
  contentTopic: [2, string],
  /** In nanoseconds since 1970. The sender's clock may be wrong, so relays must not check it. */
  timestamp: [10, sint64],
  /** Apps set this on every message, also on those that the store has to keep. */
  ephemeral: [31, bool],
});
export type Message = ValueOf<typeof Message>;

export const PushRequest = record({
  requestId: [1, string],
  pubsubTopic: [20, string],
  message: [21, Message],
});

/** The answer to a push or filter request. A `statusCode` of 200 means success. */
export const Reply = record({
  requestId: [1, string],
  statusCode: [10, uint32],
  statusDesc: [11, string],
});

/** A request to publish a message, or its answer, in version 2 of the light push protocol. */
export const LegacyPush = record({
  requestId: [1, string],
  request: [2, record({ pubsubTopic: [1, string], message: [2, Message] })],
  response: [3, record({ isSuccess: [1, bool], info: [2, string] })],
});

export const FilterAction = { ping: 0, subscribe: 1, unsubscribe: 2 } as const;

export const FilterRequest = record({
  requestId: [1, string],
  action: [2, uint32],
  pubsubTopic: [10, string],
  contentTopics: [11, list(string)],
});

export const FilterPush = record({
  message: [1, Message],
  pubsubTopic: [2, string],
});

/** What a node tells about itself. Request and answer have the same format. */
export const Metadata = record({
  clusterId: [1, uint32],
  shards: [2, list(uint32)],
});
