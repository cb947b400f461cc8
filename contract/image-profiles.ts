/** An image channel: the service and the model that make the seller's images. Its key lies apart, encrypted. */
export interface ImageProfile {
  id: string;
  name: string;
  protocol: string;
  base_url: string;
  model: string;
  price_note?: string;
  download_hosts?: string[];
  enabled?: boolean;
  /** Counts the changes of the key. */
  key_revision: number;
  /** Counts all changes. */
  revision: number;
  saved_at?: string;
}
