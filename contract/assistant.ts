/** What the assistant remembers of the seller's work. */
export type RecordsRequest =
  | { action: 'list' }
  /** Remembers a product, so that the assistant can name it. */
  | { action: 'reference'; id: string; name: string; epoch?: string }
  /** Ends the model's work on a plan. The id is that of the product's draft. */
  | { action: 'stop'; id: string };

export interface RecordsReply {
  items?: { id: string; name: string }[];
  /** Changes whenever the records were cleared. */
  epoch?: string;
  /** True until the first sync. */
  sync_required?: boolean;
  /** Only in the answer to "stop": whether there was work to end. */
  stopped?: boolean;
}
