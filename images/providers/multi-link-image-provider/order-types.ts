import type { ImageProfile } from '../../../contract/images/channels.ts';
import type { ImageSize } from '../../../contract/images/sizes.ts';
import type { UsageEvent } from '../usage-log.ts';
import type { BoundChannel } from './same-request.ts';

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
  /** Another model of the same service than the channel's own. "pro" is dearer, and keeps more of a picture that it changes. */
  model?: 'flash' | 'pro';
  /** What the log of all paid requests calls it. Without it, the next three say it. */
  feature?: UsageEvent['feature'];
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
  /** A setting without the product and without a word. Some services are only asked for these. */
  is_setting?: boolean;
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
  /** What the service says that it charges for. */
  usage: unknown;
}

/** A question to a text model, which can also look at pictures. */
export interface TextRequest extends Pick<ImageRequest, 'request_id' | 'profile_id' | 'feature'> {
  messages: TextMessage[];
  /** The longest answer. */
  max_tokens: number;
}

export interface TextMessage {
  role: 'system' | 'user';
  content: string | TextPart[];
}

export type TextPart =
  | { type: 'text'; text: string }
  /** Becomes data only when it is sent. The path is absolute, and below the project root. */
  | { type: 'image_file'; path: string; sha256: string };

export interface TextResult {
  request_id: string;
  provider_request_id: string;
  /** The whole answer, which is JSON. */
  response: Record<string, unknown>;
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

/** What a service has said to a request: its answer, or the task that it works on. */
export type FoundAnswer = { response: Record<string, unknown> } | { provider_task_id: string };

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
  /** Paid and answered: the image or the text can be had without sending anything. */
  | { state: 'answered' };

export interface ImageProduction {
  /**
   * Makes the image, or finishes it from what an earlier call has left: that needs neither key nor photos nor quota. Fails
   * with a `ProviderError` that says what has become of the request. With another error, such as a blocked file, nothing has
   * changed, and the same request can be made again.
   *
   * Some services work on a request for long after they have taken it. As soon as `isStopping` says so, nobody waits for that any
   * more: the request ends with `PROVIDER_IMAGE_PENDING`, and the next call asks for it. While its photos are still on their way
   * to the service, it isn't submitted at all.
   */
  generate(request: ImageRequest, isStopping?: () => boolean): Promise<GenerationResult>;
  /** Asks a text model, or returns what it has answered before. What is said of `generate` holds here, too. */
  ask(request: TextRequest): Promise<TextResult>;
  /** Asks once for a task of a service that works in tasks. Nothing is recorded or fetched. */
  query(task: TaskQuery): Promise<TaskState>;
  /** Waits while the request is worked on. */
  outcome(requestId: string): Promise<RequestOutcome>;
  /**
   * Takes the answer to a request whose own answer was lost, as a person has got it from the service. Fails, and changes
   * nothing, when the request isn't open, the answer gives no picture that passes `check`, or its task will never give one.
   */
  importAnswer(requestId: string, answer: FoundAnswer, check?: (picture: ImageSize) => void): Promise<void>;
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
