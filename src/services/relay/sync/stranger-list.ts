import { timed, timedSync } from '@/core/message-core';
import { chatDeviceSession } from '@/core/message-deps';
import { serverTimeNow } from '@/core/server-clock';
import { type Did, didHex } from '@/lib/did';
import { did16 } from '@/services/e2ee/device-signer';
import { postSignedRead, u64BE, utf8, wireProof } from '@/services/store/signed-request';
import { resolveStoreForDid, withRouteSelfHeal } from '@/services/store/store-route';
import { invalidateSwarmCache } from '@/services/store/swarm-lookup';
import { didsFrom, wireDid } from '@/services/store/wire-did';

/** Asks the store who has written to this user without being one of their contacts. */
export async function listStrangers(): Promise<Did[]> {
  const session = await chatDeviceSession().loadDeviceSession();
  if (!session) throw new Error('listStrangers: 未登录(无设备会话)');
  const { did } = session;

  const buildBody = () =>
    timedSync('strangersSign', () => {
      const now = serverTimeNow();
      const signed = [utf8('quenda:relations-stranger:v1'), did16(did), u64BE(now)];
      return { did: wireDid(did), ...wireProof(session, now, ...signed) };
    });

  const { strangerList } = await withRouteSelfHeal(
    () => invalidateSwarmCache('receiver', didHex(did)),
    () => timed('strangersResolve', () => resolveStoreForDid(did)),
    (store) =>
      timed('strangersPost', () =>
        postSignedRead<{ strangerList: string[] }>(
          'relations.stranger',
          store,
          '/v1/relations/stranger',
          buildBody,
        ),
      ),
  );
  return didsFrom(strangerList);
}
