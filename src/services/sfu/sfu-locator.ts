import { measureCallStep } from '@/services/call-media/call-step-timing';
import { ServiceError } from '@/services/http/service-error';
import type { controlChannelPrewarmer } from './control-prewarm';
import type { callNetworkPrewarmer } from './network-prewarm';
import { describeErr } from './room-token';
import type { SfuEndpoint } from './sfu-connect';
import type { sfuDirectory } from './sfu-discovery';
import type { SfuCandidate } from './sfu-record';
import type { sfuSelector } from './sfu-selector';
import { normalizeWsUrl } from './ws-url';

interface LocateOptions {
  meetingId?: string;
  preferRegion?: string;
}

interface LocatorPorts {
  directory: Pick<typeof sfuDirectory, 'get' | 'isFresh' | 'invalidate'>;
  /** The media servers from the build's configuration, which are used if the relays name none. */
  staticCandidates(): readonly SfuCandidate[];
  selector: Pick<typeof sfuSelector, 'prewarm' | 'select' | 'isFresh' | 'invalidate'>;
  networkPrewarmer: typeof callNetworkPrewarmer;
  controlPrewarmer: typeof controlChannelPrewarmer;
}

export type SfuLocator = ReturnType<typeof createSfuLocator>;

/** Finds the media server for a new call or meeting, and prepares the connection to it. */
export function createSfuLocator(ports: LocatorPorts) {
  const { directory, staticCandidates, selector, networkPrewarmer, controlPrewarmer } = ports;

  async function discoverCandidates(meetingId?: string): Promise<readonly SfuCandidate[]> {
    try {
      const { candidates } = await directory.get({ diagnosticMeetingId: meetingId });
      if (candidates.length > 0) return candidates;
      console.warn('[connect] relay 返回空候选(网里没有已注册的 SFU),尝试静态兜底');
    } catch (error) {
      console.warn(`[connect] relay 代查失败(${describeErr(error)}),尝试静态兜底`);
    }
    const fallback = staticCandidates();
    if (fallback.length > 0) console.warn(`[connect] 使用静态 SFU 候选 ${fallback.length} 个`);
    return fallback;
  }

  async function locateSfu({ meetingId, preferRegion }: LocateOptions = {}): Promise<SfuEndpoint> {
    const id = meetingId ?? '';
    const [first, ...others] = await measureCallStep(
      id,
      'sfu_discovery',
      () => discoverCandidates(meetingId),
      { directoryFresh: directory.isFresh() },
    );
    if (!first) throw new ServiceError('ERR_UPSTREAM', '[connect] 没有可用的 SFU 候选');
    if (others.length === 0) {
      return measureCallStep(id, 'sfu_select_single', async () => endpointOf(first));
    }

    const candidates = [first, ...others];
    const options = { preferRegion, forNewMeeting: true, diagnosticMeetingId: meetingId };
    const fields = { probeCacheFresh: selector.isFresh(), candidateCount: candidates.length };
    const measure = () => selector.prewarm(candidates, options);
    await measureCallStep(id, 'sfu_prewarm', measure, fields);
    const select = () => selector.select(candidates, options);
    const selected = await measureCallStep(id, 'sfu_select_cached', select);
    if (!selected) {
      const node = first.peerId.slice(0, 12);
      console.warn(`[connect] 全部候选探测失败,退而尝试首个候选 ${node}(未探测)`);
    }
    return endpointOf(selected ?? first);
  }

  return {
    discoverCandidates,
    locateSfu,

    /**
     * Finds a media server and prepares the connection to it. Never fails, because calls also work
     * without this.
     */
    async prewarmSfu(options?: LocateOptions): Promise<void> {
      try {
        const { wsUrl, apiUrl } = await locateSfu(options);
        await Promise.all([networkPrewarmer.warm(wsUrl), controlPrewarmer.warm(apiUrl)]);
      } catch (error) {
        console.warn(`[connect] prewarm 跳过:${describeErr(error)}`);
      }
    },

    /**
     * Forgets the known media servers, their measured speed and the prepared connections, because
     * the network has changed.
     */
    invalidateCallPrewarm(): void {
      directory.invalidate();
      selector.invalidate();
      networkPrewarmer.invalidate();
      controlPrewarmer.invalidate();
    },
  };
}

const endpointOf = ({ wsUrl, peerId, apiUrl }: SfuCandidate): SfuEndpoint => ({
  wsUrl: normalizeWsUrl(wsUrl),
  peerId,
  apiUrl,
});
