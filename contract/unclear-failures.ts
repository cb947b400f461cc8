import { SIDECAR_ENDED } from './recognized-messages.ts';

export const IN_DOUBT = new RegExp(`未知|待核对|未结清|超时|timeout|timed out|unknown|${SIDECAR_ENDED}`, 'i');

/** Whether the work may have been done in spite of the failure. Somebody has to check that before it is repeated. */
export function leavesDoubt(failure: string): boolean {
  return IN_DOUBT.test(withoutQuotes(failure));
}

/** What a message says itself. The names and texts that it quotes are the seller's, and can contain any word. */
export function withoutQuotes(message: string): string {
  const rest = message.replace(/“[^“”]*”/g, '');
  // A quoted text may have quotation marks of its own.
  return rest === message ? rest : withoutQuotes(rest);
}
