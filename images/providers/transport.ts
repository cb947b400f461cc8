/** Sends a request to an outside service, as `fetch` does. A simulation answers in its place. */
export type ImageTransport = (
  url: string | URL,
  options?: Pick<RequestInit, 'method' | 'headers' | 'body' | 'redirect' | 'signal'>,
) => Promise<Response>;
