import type { SidecarEvent } from '../../contract/events.ts';
import { maskSecrets } from '../../contract/mask-secrets.ts';
import type { RoundContent } from '../../contract/rounds/actions.ts';
import type { RoundImageRequest, RoundImageResult } from '../../contract/rounds/images.ts';
import type { BuiltinRuntime } from '../../images/providers/builtin-image-provider/index.ts';
import type {
  ImageProduction,
  ProductionEvent,
  RequestOutcome,
} from '../../images/providers/multi-link-image-provider/order-types.ts';
import { ProviderError } from '../../images/providers/provider-error.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import { waitAtMost } from '../../platform/wait.ts';
import type { ImageServices } from '../image-services.ts';
import type { LastingWork } from '../lasting-work.ts';
import type { RecoveryFaults } from './multi-link-recovery-faults.ts';
import { watchService } from './service-trouble.ts';

/** The sidecar asks for an image of a link. */
export interface ImageLine extends SidecarEvent {
  token: string;
  payload: RoundImageRequest;
}

interface Surroundings {
  /** Settles when they are open. */
  services(): Promise<Pick<ImageServices, 'reportingProvider'> & { builtin: Pick<BuiltinRuntime, 'ensure'> }>;
  /** Sends directly to the sidecar: nobody else may tell it how an image has ended. */
  send<A extends 'v2_provider_progress' | 'v2_image_result'>(
    action: A,
    content: RoundContent<A>,
  ): Promise<unknown>;
  faults(): RecoveryFaults;
}

export interface RoundImages extends Required<LastingWork> {
  /** Settles when the sidecar knows the result. */
  handleMultiLinkImage(line: ImageLine): Promise<void>;
}

const LONGEST_ERROR = 800;
/** A sidecar that doesn't answer must not hold up the end of the program. */
const REPORT_LIMIT_MS = 60_000;

/** Makes the images that the sidecar asks for in its rounds, and tells it what has become of each. */
export function createRoundImages({ services, send, faults }: Surroundings): RoundImages {
  const underWay = new Set<Promise<unknown>>();
  let closed = false;
  /** Settles when images may begin again. */
  let paused: PromiseWithResolvers<void> | undefined;
  const trouble = watchService();

  async function handleMultiLinkImage(line: ImageLine): Promise<void> {
    while (paused) await paused.promise;
    // The sidecar asks again after the next start.
    if (closed) return;
    const work = answer(line);
    underWay.add(work);
    await work.finally(() => underWay.delete(work));
  }

  async function answer({ token, payload }: ImageLine): Promise<void> {
    const { request_id, query_only } = payload;
    const report = async (event: ProductionEvent) => {
      const told = send('v2_provider_progress', { token, request_id, progress: event });
      // Once the request has left, no report may hold up or fail the image.
      if (event.type === 'submitting' && !query_only) await answered(told);
      else told.catch(() => {});
    };
    const result = await make(payload, report);
    await answered(send('v2_image_result', { token, request_id, result }));
  }

  async function make(
    payload: RoundImageRequest,
    report: (event: ProductionEvent) => Promise<void>,
  ): Promise<RoundImageResult> {
    const { request_id, query_only } = payload;
    const { builtin, reportingProvider } = await services();
    const provider = reportingProvider(report);
    try {
      // What is paid already needs no key.
      if (!query_only) {
        await builtin.ensure();
        trouble.check();
      }
      const { path, sha256, width, height } = await provider.generate(payload);
      if (!query_only) trouble.learn();
      if (!query_only && faults().claim('image-result', { request_id, sha256 }))
        return { state: 'unknown', error: '恢复验收：结果没有送达', not_found: false };
      return { state: 'completed', asset: { path, sha256, width, height } };
    } catch (error) {
      if (!query_only) trouble.learn(error);
      return failureOf(error, await outcomeOf(request_id, provider));
    }
  }

  return {
    handleMultiLinkImage,
    underWay: () => underWay.size,
    pauseAll() {
      paused ??= Promise.withResolvers();
      return { resume };
    },
    async close() {
      closed = true;
      resume();
      await Promise.allSettled(underWay);
    },
  };

  function resume(): void {
    paused?.resolve();
    paused = undefined;
  }
}

async function answered(told: Promise<unknown>): Promise<void> {
  const isAnswered = await waitAtMost(
    REPORT_LIMIT_MS,
    told.then(() => true),
  );
  if (!isAnswered) throw refuse('软件没有回应');
}

type KnownOutcome = RequestOutcome['state'] | 'unreadable';

async function outcomeOf(requestId: string, provider: ImageProduction): Promise<KnownOutcome> {
  try {
    return (await provider.outcome(requestId)).state;
  } catch (error) {
    // With an id that can't be one, nothing was ever sent.
    return error instanceof ProviderError && error.failed_before_submit ? 'none' : 'unreadable';
  }
}

/** The record of the request decides, not the error: only it knows whether anything has left this computer. */
function failureOf(failure: unknown, outcome: KnownOutcome): RoundImageResult {
  const { code, http_status = 429, rate_limit_count = 1 } = Object(failure) as Partial<ProviderError>;
  const error = shortened(maskSecrets(messageOf(failure) || '图片没有做成'));
  switch (outcome) {
    case 'none':
      return { state: 'failed_before_submit', error };
    case 'rejected':
      return { state: 'failed', error };
    case 'rate_limited':
      return { state: 'rate_limited_not_accepted', accepted: false, http_status, rate_limit_count, error };
    case 'answered':
      // A paid picture can reach its place after the answer. An answer that names no picture never gets one.
      return { state: 'unknown', error, not_found: code === 'PROVIDER_OUTCOME_UNKNOWN' };
    case 'unreadable':
      return { state: 'unknown', error, not_found: false };
    default:
      return { state: 'unknown', error, not_found: true };
  }
}

/** Never ends in half a character. */
function shortened(text: string): string {
  return text.slice(0, LONGEST_ERROR).replace(/[\uD800-\uDBFF]$/, '');
}
