/**
 * Codecs for Protocol Buffers records, made from a table of their fields:
 *
 *     const hlc = recordCodec({ physicalTime: int64(1), logicalCounter: uint(2) });
 *     type Hlc = RecordOf<typeof hlc>;
 *
 * Fields are written in the order of the table. Empty bytes and texts, 0 and false aren't written,
 * and a reader fills them in. A field in `optional` stays undefined instead. Unknown fields are
 * skipped, because newer peers may send more. Damaged input makes the reader fail.
 */
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { utf8Decode } from '@/services/crypto/utf8';
import { Reader, Writer } from './wire-io';

interface Field<T> {
  number: number;
  /** Whether readers skip the field. */
  writeOnly?: true;
  /** The value for a record without this field. */
  absent(): T | undefined;
  isDefault(value: T): boolean;
  write(writer: Writer, number: number, value: T): void;
  /** `before` is the field's value so far, to which a repeated field adds. */
  read(reader: Reader, before: T | undefined): T;
}

type Fields<T> = { [Name in keyof T]-?: Field<T[Name]> };

/** The record with these fields. Those that may be undefined can be left out. */
type Sparse<T> = Partial<T> & {
  [Name in keyof T as undefined extends T[Name] ? never : Name]: T[Name];
};

export interface RecordCodec<T> {
  encode(record: T): Uint8Array;
  decode(bytes: Uint8Array): T;
  read(reader: Reader): T;
}

export type RecordOf<Codec> = Codec extends RecordCodec<infer T> ? T : never;

export function recordCodec<T extends object>(fields: Fields<T>): RecordCodec<Sparse<T>> {
  const names = Object.keys(fields) as (keyof T)[];
  const readable = names.filter((name) => !fields[name].writeOnly);
  const nameOf = new Map(readable.map((name) => [fields[name].number, name]));

  function read(reader: Reader): Sparse<T> {
    const record: Partial<T> = {};
    for (const name of names) {
      const absent = fields[name].absent();
      if (absent !== undefined) record[name] = absent;
    }
    while (!reader.eof) {
      const { field, type } = reader.tag();
      const name = nameOf.get(field);
      if (name === undefined) reader.skip(type);
      else record[name] = fields[name].read(reader, record[name]);
    }
    return record as Sparse<T>;
  }

  return {
    read,
    decode: (bytes) => read(new Reader(bytes)),
    encode(record: Partial<T>) {
      const writer = new Writer();
      for (const name of names) {
        const { number, isDefault, write } = fields[name];
        const value = record[name];
        if (value !== undefined && !isDefault(value)) write(writer, number, value);
      }
      return writer.finish();
    },
  };
}

const EMPTY = new Uint8Array();

export const bytes = (number: number): Field<Uint8Array> => ({
  number,
  absent: () => EMPTY,
  isDefault: (value) => value.length === 0,
  write: (writer, field, value) => writer.bytes(field, value),
  read: (reader) => reader.bytes(),
});

export const text = (number: number): Field<string> => ({
  number,
  absent: () => '',
  isDefault: (value) => value === '',
  write: (writer, field, value) => writer.bytes(field, utf8ToBytes(value)),
  read: (reader) => utf8Decode(reader.bytes()),
});

export const uint = (number: number): Field<number> => ({
  number,
  absent: () => 0,
  isDefault: (value) => value === 0,
  write: (writer, field, value) => writer.varint(field, value),
  read: (reader) => reader.uint(),
});

export const int64 = (number: number): Field<number> => ({
  ...uint(number),
  read: (reader) => reader.int64(),
});

export const bool = (number: number): Field<boolean> => ({
  number,
  absent: () => false,
  isDefault: (value) => !value,
  write: (writer, field, value) => writer.bool(field, value),
  read: (reader) => reader.bool(),
});

/** A record inside the record. It is written even if all its fields are empty. */
export const nested = <T>(
  number: number,
  codec: Pick<RecordCodec<T>, 'encode' | 'read'>,
): Field<T | undefined> => ({
  number,
  absent: () => undefined,
  isDefault: () => false,
  write: (writer, field, value) => value && writer.bytes(field, codec.encode(value)),
  read: (reader) => codec.read(reader.record()),
});

/** A list of records. Each is written as a field of its own. */
export const list = <T>(number: number, codec: RecordCodec<T>): Field<T[]> => ({
  number,
  absent: () => [],
  isDefault: (values) => values.length === 0,
  write(writer, field, values) {
    for (const value of values) writer.bytes(field, codec.encode(value));
  },
  read(reader, before = []) {
    before.push(codec.read(reader.record()));
    return before;
  },
});

/** A field that stays undefined if it wasn't sent. */
export const optional = <T>(field: Field<T>): Field<T | undefined> => ({
  ...(field as Field<T | undefined>),
  absent: () => undefined,
});

/** Like `optional`, but empty and zero values are written too, because they have a meaning. */
export const explicit = <T>(field: Field<T>): Field<T | undefined> => ({
  ...optional(field),
  isDefault: () => false,
});

export const writeOnly = <T>(field: Field<T>): Field<T | undefined> => ({
  ...optional(field),
  writeOnly: true,
});
