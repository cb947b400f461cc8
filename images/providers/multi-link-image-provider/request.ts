import type { ImageProfile } from '../../../contract/image-profiles.ts';
import type { ImageSize } from '../../../platform/images.ts';
import type { BoundChannel } from './bound-channel.ts';

/** A photo that an image is made from. */
export interface Reference {
  asset_id: string;
  name?: string;
  /** An absolute path below the project root. */
  path?: string;
  sha256: string;
}

/** An order for one image. */
export interface ImageRequest {
  /** A plain file name. It is bound for ever to one content and one channel: with it, an image is paid at most once. */
  request_id: string;
  /** Never replaced by another channel. */
  profile_id?: string;
  plan_id?: string;
  link_id?: string;
  slot_id?: string;
  /** The digest of what the prompt was made from. */
  source_digest?: string;
  prompt?: string;
  kind?: string;
  width?: number;
  height?: number;
  references?: Reference[];
  /** Read when there are no `references`. */
  reference_manifest?: Reference[];
  /** Other paths for some photos, by their `asset_id`. */
  reference_paths?: Record<string, string>;
  /** From 1. When there are more photos than the service takes, each image gets the next ones. */
  slot_index?: number;
  selected_reference_ids?: string[];
  primary_reference_id?: string;
  /** Only finishes an earlier request. Nothing new is sent. */
  query_only?: boolean;
}

export interface GenerationResult extends ImageSize {
  state: 'completed';
  request_id: string;
  body_hash: string;
  provider_request_id: string;
  provider_task_id: string;
  selected_reference_ids: string[];
  reference_manifest_digest: string;
  /** The absolute path of the image. */
  path: string;
  sha256: string;
  /** How many pictures the service has answered. The first of them is the image. */
  answered_pictures: number;
}

/** Names a task by the request that it belongs to, or by itself and its channel. */
export interface TaskQuery {
  request_id?: string;
  profile_id?: string;
  provider_task_id?: string;
}

export type TaskState =
  | { state: 'pending'; provider_task_id: string }
  /** With the answer as `generate` would record it. */
  | { state: 'completed'; provider_task_id: string; response: object };

/** What is known of an earlier request. */
export type RequestOutcome =
  /** It was never sent. */
  | { state: 'none' }
  /** Refused and not charged. It is never sent again. */
  | { state: 'rejected' }
  /** The service was too busy. The same request can be sent again. */
  | { state: 'rate_limited' }
  /** It may have been charged, and nobody knows more. */
  | { state: 'unknown' }
  /** The seller has asked for another image in its place. */
  | { state: 'given_up' }
  /** Paid and answered: the image can be finished without sending anything. */
  | { state: 'answered' };

export interface ImageProduction {
  /**
   * Makes the image, or finishes it from what an earlier call has left: that needs neither key nor photos nor quota. Fails
   * with a `ProviderError` that says what has become of the request. With another error, such as a blocked file, nothing has
   * changed, and the same request can be made again.
   */
  generate(request: ImageRequest): Promise<GenerationResult>;
  /** Asks once for a task of a service that works in tasks. Nothing is recorded or fetched. */
  query(task: TaskQuery): Promise<TaskState>;
  /** Waits while the request is worked on. */
  outcome(requestId: string): Promise<RequestOutcome>;
  /**
   * Takes the answer to a request whose own answer was lost, as a person has got it from the service. Fails, and changes
   * nothing, when the request isn't open, or the answer gives no picture that passes `check`.
   */
  importAnswer(
    requestId: string,
    response: Record<string, unknown>,
    check?: (picture: ImageSize) => void,
  ): Promise<void>;
  /** The seller doesn't wait for this request any more, whatever becomes of it. One that was never sent stays as it is. */
  giveUp(requestId: string): Promise<void>;
}

/** Reserves images of the built-in channel's daily quota before they are ordered. Fails when the day's limit is reached. */
export type ReserveQuota = (order: { profile: ImageProfile } & Partial<ImageRequest>) => Promise<unknown>;

/** What a service has to do with a channel. */
export type ServiceChannel = Pick<ImageProfile, 'id' | 'protocol' | 'base_url' | 'model'>;

/** The key text of a built-in channel. */
export type ResolveCredential = (channel: ServiceChannel) => Promise<string>;

/** A channel that isn't stored, with its key. */
export type ResolveProfile = () => Promise<{ profile: ImageProfile; secret: string } | undefined>;

/** What becomes of a request, while it is worked on. */
export type ProductionEvent = { request_id: string; body_hash: string } & (
  | ({ type: 'submitting'; selected_reference_ids: string[] } & EventChannel)
  | { type: 'rate_limited'; http_status: 429; accepted: false; rate_limit_count: number }
  | ({ type: 'response_cached'; provider_request_id: string; provider_task_id: string } & EventChannel)
);

type EventChannel = Omit<BoundChannel, 'profile_base_url'>;

export type Tell = (event: ProductionEvent) => Promise<unknown>;
