import { ABOUT_IMAGE } from '../../contract/images/provider-diagnostic.ts';
import { OUT_OF_REACH } from '../../contract/images/single-image.ts';
import { type ProviderCode, ProviderError } from '../../images/providers/provider-error.ts';

/** Keeps images from a service that would make none of them now. */
export interface ServiceTrouble {
  /** Throws when nothing should be sent. */
  check(): void;
  /** What the service has done with an image that was sent. Without a failure, the image is there. */
  learn(failure?: unknown): void;
}

/** A key that is refused is refused for all images. Each of them would use up the day's quota, and nothing gives that back. */
const REFUSAL_HOLDS_MS = 10_000;
/**
 * After this many images in a row without a clear answer, the service is out of order. Each further one could be paid for
 * nothing, so only one at a time finds out whether it works again.
 */
const MOST_UNCLEAR = 2;
/** The next trial waits this long for each image that was lost, so trials become ever rarer. */
const TRIAL_AFTER_MS = 20_000;
/** An image service may take this long to answer. */
const LONGEST_TRIAL_MS = 5 * 60_000;

const CLEAR: readonly (ProviderCode | undefined)[] = [
  'PROVIDER_REJECTED',
  'PROVIDER_RATE_LIMITED',
  'PROVIDER_IMAGE_PENDING',
  'PROVIDER_IMAGE_MISSING',
];

export function watchService(): ServiceTrouble {
  let unclear = 0;
  let trouble: unknown;
  let end: NodeJS.Timeout | undefined;

  function hold(reason: unknown, forMs: number): void {
    clearTimeout(end);
    trouble = reason;
    end = setTimeout(() => {
      trouble = undefined;
    }, forMs).unref();
  }

  return {
    check() {
      if (trouble) throw trouble;
      if (unclear >= MOST_UNCLEAR) hold(outOfOrder(), LONGEST_TRIAL_MS);
    },
    learn(failure) {
      // It is one that wasn't sent.
      if (failure && failure === trouble) return;
      const { code, http_status } = Object(failure) as Partial<ProviderError>;
      if (code === 'PROVIDER_RESULT_UNKNOWN') unclear += 1;
      else if (!failure || CLEAR.includes(code)) {
        unclear = 0;
        clearTimeout(end);
        trouble = undefined;
      }
      if (unclear >= MOST_UNCLEAR) hold(outOfOrder(), unclear * TRIAL_AFTER_MS);
      if (code === 'PROVIDER_REJECTED' && !ABOUT_IMAGE.includes(http_status)) hold(failure, REFUSAL_HOLDS_MS);
    },
  };
}

function outOfOrder(): ProviderError {
  return new ProviderError(`${OUT_OF_REACH}，没有提交请求，也没有扣费。请稍后再试`, 'PROVIDER_NOT_SUBMITTED');
}
