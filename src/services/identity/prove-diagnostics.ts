import '@/core/app-core';
import { coreConfig } from '@/core/runtime';
import { CodedError } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { limitedText } from '@/lib/limited-text';
import { urlOf } from '@/services/http/json-client';
import { prove } from './prover-client';
import { buildProveInput, type ZkMaterial } from './zk-material';

const HEALTH_MS = 12_000;

/** Asks the prover for a sign of life. Any HTTP status means that it can be reached. */
export const checkProverHealth = (): Promise<{ status: number; body: string }> =>
  limitTime(askForHealth(), HEALTH_MS, () => new CodedError('ERR_TIMEOUT'));

async function askForHealth(): Promise<{ status: number; body: string }> {
  const response = await fetch(urlOf(coreConfig().proverBaseUrl, '/healthz'));
  return { status: response.status, body: await limitedText(response) };
}

/** Requests the same proof as a registration with Google, but doesn't create an identity. */
export const requestDiagnosticProof = (material: ZkMaterial, idToken: string) =>
  prove.prove(buildProveInput(material, idToken));
