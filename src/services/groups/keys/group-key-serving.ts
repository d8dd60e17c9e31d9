import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { EpochKey } from './epoch-key';
import {
  chainPosition,
  type GroupKind,
  isSteppedTo,
  type JoinEpochTest,
  stepChain,
} from './group-key-chain';

/** The ways of joining a group that exists already. */
const JOIN_SOURCES = ['owner-add', 'invite-v2', 'apply-v2'];

interface Admission {
  /** The group's key epoch when the member joined. */
  joinedEpoch: number;
  source?: string | undefined;
}

export interface ServedMember extends Admission {
  active: boolean;
}

interface Request {
  kind: GroupKind;
  groupId: string;
  held: readonly EpochKey[];
  /** `sameAccount` tells whether the request comes from another device of this identity. */
  requester: ServedMember & { sameAccount: boolean };
  isJoinEpoch: JoinEpochTest;
  /** The epoch of the key that the member asks for. Missing if they don't ask for a certain one. */
  onlyEpoch?: number | undefined;
}

interface Plan {
  give: EpochKey[];
  /**
   * Keys that this device has derived to answer a member's request for keys. It stores them, too.
   */
  derived: EpochKey[];
}

interface ServingPorts {
  /** The identity that gives the keys. Null or undefined if another one has signed in meanwhile. */
  selfDid(): Did | null | undefined;
  heldKeys(groupId: string): Promise<EpochKey[]>;
  putKeys(groupId: string, keys: readonly EpochKey[]): Promise<unknown>;
  membership(groupId: string, did: Did): Promise<ServedMember | null | undefined>;
  members(groupId: string): readonly Admission[];
  sendKey(groupId: string, did: Did, key: EpochKey): Promise<unknown>;
}

export const isJoinSource = (source: string | null | undefined): boolean =>
  JOIN_SOURCES.includes(source ?? '');

/**
 * Returns a function that tells whether an epoch began because somebody joined. Members derive the
 * key of such an epoch from the previous key.
 */
export function joinEpochsOf(members: readonly Admission[]): JoinEpochTest {
  const joins = members.filter(({ source }) => isJoinSource(source));
  const epochs = new Set(joins.map(({ joinedEpoch }) => joinedEpoch));
  return (position) => epochs.has(position);
}

/** The epoch of the oldest group key that a member may get. */
export const firstReadableEpoch = ({ source, joinedEpoch }: Admission): number =>
  source === 'create' ? 0 : joinedEpoch;

/**
 * Which keys a member gets when asking for them. No member gets keys from before they joined. In a
 * private group a member gets all others. In a normal group it is the newest key and the one of
 * their joining; the rest are sent one by one on request.
 */
export function planServe(request: Request): Plan {
  const { kind, groupId, held, requester, isJoinEpoch } = request;
  const { joinedEpoch } = requester;
  const positionOf = ({ epoch }: EpochKey) => chainPosition(kind, epoch);
  const give = (keys: readonly EpochKey[], derived: EpochKey[] = []): Plan => ({
    give: trimmed(keys, request, positionOf),
    derived,
  });
  if (!requester.active) return { give: [], derived: [] };
  if (requester.sameAccount) return give(held);

  const first = firstReadableEpoch(requester);
  const readable = held.filter((key) => positionOf(key) >= first);
  if (held.some((key) => positionOf(key) === joinedEpoch)) return give(readable);

  const [base] = held
    .filter((key) => positionOf(key) < joinedEpoch)
    .sort((a, b) => positionOf(b) - positionOf(a));
  if (!base || !isSteppedTo(positionOf(base), joinedEpoch, isJoinEpoch)) return give(readable);
  const derived = stepChain(base.key, positionOf(base), joinedEpoch, groupId);
  return give([...readable, ...derived.filter(({ epoch }) => epoch >= first)], derived);
}

/**
 * Sends a member the group keys that they may have, also if they haven't asked. Never fails: if the
 * keys can't be sent, that is logged, and `sent` is 0.
 */
export async function serveGroupKey(
  ports: ServingPorts,
  request: {
    kind: GroupKind;
    groupId: string;
    requester: Did;
    /**
     * The requester's membership, if the caller knows it. Otherwise it is fetched from the server.
     */
    known?: ServedMember | undefined;
    onlyEpoch?: number | undefined;
  },
): Promise<{ sent: number }> {
  const { groupId } = request;
  try {
    return { sent: await serve(ports, request) };
  } catch (error) {
    logFailure('[group-key-flow] serving a key request failed:', { group: groupId.slice(0, 8) })(
      error,
    );
    return { sent: 0 };
  }
}

async function serve(
  ports: ServingPorts,
  { kind, groupId, requester, known, onlyEpoch }: Parameters<typeof serveGroupKey>[1],
): Promise<number> {
  const self = ports.selfDid();
  const held = self ? await ports.heldKeys(groupId) : [];
  if (!self || held.length === 0) return 0;
  const member = known ?? (await ports.membership(groupId, requester));
  if (!member) return 0;

  const sameAccount = bodyOf(requester) === bodyOf(self);
  const served = { ...member, sameAccount };
  const planFor = (members: readonly Admission[]): Plan => {
    const isJoinEpoch = joinEpochsOf(members);
    return planServe({ kind, groupId, held, requester: served, isJoinEpoch, onlyEpoch });
  };

  let plan = planFor([member]);
  const hasJoinKey = plan.give.some(
    ({ epoch }) => chainPosition(kind, epoch) === member.joinedEpoch,
  );
  // This device may lack the key from when the requester joined. It can derive that key from an
  // older one if only joining members have changed the key since. `planFor` checks this in the list
  // of members.
  if (!hasJoinKey && member.active && !sameAccount && isJoinSource(member.source)) {
    plan = planFor([member, ...ports.members(groupId)]);
  }
  if (plan.derived.length > 0) await ports.putKeys(groupId, plan.derived);
  for (const key of plan.give) await ports.sendKey(groupId, requester, key);
  return plan.give.length;
}

function trimmed(
  keys: readonly EpochKey[],
  { kind, requester, onlyEpoch }: Request,
  positionOf: (key: EpochKey) => number,
): EpochKey[] {
  if (kind === 'privacy') return [...keys];
  if (onlyEpoch !== undefined) return keys.filter(({ epoch }) => epoch === onlyEpoch);
  const top = Math.max(...keys.map(positionOf));
  const newest = keys.find((key) => positionOf(key) === top);
  return keys.filter((key) => key === newest || positionOf(key) === requester.joinedEpoch);
}
