/** Accepts the logs that apps upload. */

import { createHash } from 'node:crypto';
import { logs as endpoints } from '../contract/services.ts';
import type { Server } from '../http.ts';
import { Refusal } from '../refusal.ts';
import type { State } from '../state.ts';
import { type Known, verify } from '../verify.ts';

const LONGEST_LOG = 20 * 1024 * 1024;

export const logsServer = ({ logs }: State, known: Known): Server => ({
  limit: LONGEST_LOG,
  answer({ path, headers, body }) {
    if (path !== '/v1/logs') throw new Refusal(404, 'ERR_NOT_FOUND', `there is no ${path}`);
    const request = verify(
      endpoints['/v1/logs'],
      Object.fromEntries(Object.entries(headers).filter(([name]) => name.startsWith('x-'))),
      known,
    );
    if (createHash('sha256').update(body).digest('hex') !== request['x-body-sha256']) {
      throw new Refusal(400, 'ERR_BAD_REQUEST', 'the body is not the one that was signed');
    }
    const signer = createHash('sha256').update(Buffer.from(request['x-signer-pub'], 'base64'));
    const device = signer.digest('hex').slice(0, 32);
    if (!('x-did' in request) && request['x-device-id'] !== device) {
      throw new Refusal(400, 'ERR_BAD_REQUEST', 'without an identity the key names the device');
    }
    const id = request['x-upload-id'];
    if (logs.get(id)) return { status: 200 };
    logs.set([id], body);
    return { status: 202 };
  },
});
