import type { SidecarEvent } from '../../contract/events.ts';
import { maskSecrets } from '../../contract/mask.ts';
import { isRecord } from '../../contract/payload.ts';
import type { RoundAnswer, RoundContent } from '../../contract/rounds/actions.ts';
import type { RoundImageRequest, RoundImageResult } from '../../contract/rounds/images.ts';
import type {
  ImageProduction,
  ProductionEvent,
} from '../../images/providers/multi-link-image-provider/request.ts';
import { ProviderError } from '../../images/providers/provider-error.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import { waitAtMost } from '../../platform/wait.ts';
import type { RecoveryFaults } from '../../workbench/sources/multi-link-recovery-faults.ts';
import type { LastingWork } from '../lasting-work.ts';

/** The sidecar asks for an image of a link. */
export interface ImageLine extends SidecarEvent {
  token: string;
  payload: RoundImageRequest;
}

interface Surroundings {
  /** Creates the engine for one request. */
  production(tell: (event: ProductionEvent) => unknown): Promise<ImageProduction>;
  /** Sends directly to the sidecar: nobody else may tell it how an image has ended. */
  send<A extends 'v2_provider_progress' | 'v2_image_result'>(
    action: A,
    content: RoundContent<A>,
  ): Promise<RoundAnswer<A>>;
  faults(): RecoveryFaults;
}

export interface RoundImages extends Required<LastingWork> {
  /** Settles when the sidecar knows the result. */
  handleMultiLinkImage(line: ImageLine): Promise<void>;
}

const LONGEST_ERROR = 800;
/** A sidecar that doesn't answer must not hold up the end of the program. */
const REPORT_LIMIT_MS = 30_000;

/** Makes the images that the sidecar asks for in its rounds, and tells it what has become of each. */
export function createRoundImages({ production, send, faults }: Surroundings): RoundImages {
  const underWay = new Set<Promise<unknown>>();
  let closed = false;
  /** Settles when images may begin again. */
  let resumed: PromiseWithResolvers<void> | undefined;

  async function handleMultiLinkImage(line: ImageLine): Promise<void> {
    await resumed?.promise;
    // The sidecar asks again after the next start.
    if (closed) return;
    const work = answer(line);
    underWay.add(work);
    await work.finally(() => underWay.delete(work));
  }

  async function answer({ token, payload }: ImageLine): Promise<void> {
    const { request_id } = payload;
    const report = (event: ProductionEvent) =>
      send('v2_provider_progress', { token, request_id, progress: event });
    const tell = async (event: ProductionEvent) => {
      const told = report(event);
      // Once the request has left, no report may hold up or fail the image.
      if (event.type !== 'submitting' || payload.query_only) return void told.catch(() => {});
      const known = await waitAtMost(
        REPORT_LIMIT_MS,
        told.then(() => true),
      );
      if (!known) throw refuse('软件没有回应，没有提交请求');
    };
    const result = await make(payload, tell);
    const sent = send('v2_image_result', { token, request_id, result }).then(() => true);
    if (!(await waitAtMost(REPORT_LIMIT_MS, sent))) throw refuse('软件没有回应');
  }

  async function make(
    payload: RoundImageRequest,
    tell: (event: ProductionEvent) => unknown,
  ): Promise<RoundImageResult> {
    const provider = await production(tell);
    try {
      const { path, sha256, width, height } = await provider.generate(payload);
      const isLost =
        !payload.query_only && faults().claim('image-result', { request_id: payload.request_id, sha256 });
      if (isLost) return { state: 'unknown', error: '恢复验收：结果没有送达' };
      return { state: 'completed', asset: { path, sha256, width, height } };
    } catch (error) {
      return resultOf(error, payload, provider);
    }
  }

  return {
    handleMultiLinkImage,
    underWay: () => underWay.size,
    pauseAll() {
      resumed ??= Promise.withResolvers();
      return {
        resume() {
          resumed?.resolve();
          resumed = undefined;
        },
      };
    },
    async close() {
      closed = true;
      resumed?.resolve();
      await Promise.allSettled(underWay);
    },
  };
}

/** The record of the request decides, not the error: only it knows whether anything has left this computer. */
async function resultOf(
  error: unknown,
  { request_id }: RoundImageRequest,
  provider: ImageProduction,
): Promise<RoundImageResult> {
  const text = [...maskSecrets(messageOf(error) || '图片没有做成')].slice(0, LONGEST_ERROR).join('');
  const { state } = await provider.outcome(request_id).catch(reason => ({
    state: isNoRequest(reason) ? ('none' as const) : ('unknown' as const),
  }));
  switch (state) {
    case 'none':
      return { state: 'failed_before_submit', error: text };
    case 'rejected':
      return { state: 'failed', error: text };
    case 'rate_limited': {
      const { http_status = 429, rate_limit_count = 1 } = isRecord(error)
        ? (error as Partial<ProviderError>)
        : {};
      return {
        state: 'rate_limited_not_accepted',
        accepted: false,
        http_status,
        rate_limit_count,
        error: text,
      };
    }
    default:
      return { state: 'unknown', error: text };
  }
}

/** A request without a usable id was never made. */
function isNoRequest(reason: unknown): boolean {
  return reason instanceof ProviderError && reason.failed_before_submit;
}
