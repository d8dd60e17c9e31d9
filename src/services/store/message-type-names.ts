import { MessageType } from '@/services/wire/gen/common-v1-message';

const PREFIX = 'MESSAGE_TYPE_';

export const UNKNOWN_MSG_TYPE = -1;

/** The message types by their names in the schema, with and without the prefix "MESSAGE_TYPE_". */
export const MSG_TYPE_NAMES: ReadonlyMap<string, number> = new Map(
  Object.entries({ ...MessageType, [`${PREFIX}GROUP_MESSAGE`]: MessageType.MESSAGE_TYPE_TEXT })
    .filter((entry): entry is [string, number] => entry[0].startsWith(PREFIX))
    .flatMap(([name, type]) => [
      [name, type],
      [name.slice(PREFIX.length), type],
    ]),
);

const reported = new Set<string>();

/**
 * Reads the type of a stored message. Stores send its name, or a number if they don't know the
 * name.
 */
export function parseMsgType(type: string | number | null | undefined): number {
  if (!type) return MessageType.MESSAGE_TYPE_UNSPECIFIED;
  const known = MSG_TYPE_NAMES.get(`${type}`) ?? Number(type);
  if (Number.isFinite(known)) return known;

  const name = `${type}`;
  if (!reported.has(name)) {
    reported.add(name);
    console.warn(
      `[store] ⚠️ 不认识的 message_type 枚举名 "${name}" —— 已按未知处理(不会渲染成聊天气泡)。` +
        '若它是新加的类型,请补进 MSG_TYPE_NAMES,否则这类消息只会被丢弃。',
    );
  }
  return UNKNOWN_MSG_TYPE;
}
