/** Orders a main image of a link. The host passes it to the image service, which is paid for it once. */
export interface RoundImageRequest {
  request_id: string;
  /** Always the built-in channel. */
  profile_id: string;
  plan_id: string;
  link_id: string;
  slot_id: string;
  source_digest: string;
  prompt: string;
  kind: 'main';
  width: number;
  height: number;
  /** With the absolute paths that they had when the image was first asked for. */
  references: { asset_id: string; sha256: string; path: string; name: string }[];
  /** Where they lie now, by their `asset_id`: the seller may have moved the project folder. */
  reference_paths: Record<string, string>;
  /** Only fetches what an earlier request has left. Nothing new is sent. */
  query_only?: true;
}

/** What the host tells while it works on a request. */
export interface RoundImageProgress {
  type: 'submitting' | 'rate_limited' | 'response_cached';
  body_hash?: string;
  provider_request_id?: string;
}

/** What has become of a request. */
export type RoundImageResult =
  | { state: 'completed'; asset: { path: string; sha256: string; width: number; height: number } }
  /** Nothing has left this computer. The same request can be made again. */
  | { state: 'failed_before_submit'; error: string }
  /** The service was too busy, and charges nothing. The same request can be made again. */
  | {
      state: 'rate_limited_not_accepted';
      accepted: false;
      http_status: number;
      rate_limit_count: number;
      error: string;
    }
  /** The service has refused it, and charges nothing. */
  | { state: 'failed'; error: string }
  /** It may be paid. `not_found`: there is no picture of it, and none will come. Otherwise a query may bring it later. */
  | { state: 'unknown'; error: string; not_found: boolean };
