import { randomUUID } from 'node:crypto';

const MOST_PREVIEWS = 20;

/** Keeps what the seller is shown, until there are 20 newer ones. Returns the token that stands for exactly this. */
export function keepPreview<Preview>(previews: Map<unknown, Preview>, preview: Preview): string {
  const token = randomUUID();
  previews.set(token, preview);
  const [oldest] = previews.keys();
  if (previews.size > MOST_PREVIEWS) previews.delete(oldest);
  return token;
}
