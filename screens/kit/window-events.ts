import type { CommandType, Payload } from '../../contract/commands/index.ts';

/** Events between pages that don't import each other, each with its detail. */
export interface WindowEvents {
  /** A command has changed data; the detail is its type. */
  'app-data-changed': CommandType;
  'feishu-settings-changed': undefined;
  'action-feedback-open': ActionTarget;
  'product-plan-intake-open': PlanIntake | undefined;
  /** The detail is the records request that changed the list, if one did. */
  'plan-list-changed': Payload | undefined;
  'assistant-history-changing': Payload;
  'assistant-records-changed': { action: string };
}

/** The page that shows the work of an action. */
export interface ActionTarget {
  page: string;
  id?: string;
}

/** The content with which the product plan dialog opens. */
export interface PlanIntake {
  name?: string;
  attachments?: Payload[];
  skus?: unknown[];
  /** For the supplementary text. */
  content?: string;
}

type Detail<N extends keyof WindowEvents> = undefined extends WindowEvents[N]
  ? [detail?: WindowEvents[N]]
  : [detail: WindowEvents[N]];

export function fireWindowEvent<N extends keyof WindowEvents>(name: N, ...detail: Detail<N>): void {
  window.dispatchEvent(new CustomEvent(name, { detail: detail[0] }));
}

/** Returns the function that stops listening. */
export function onWindowEvent<N extends keyof WindowEvents>(
  name: N,
  listener: (detail: WindowEvents[N]) => void,
): () => void {
  const heard = (event: Event) => listener((event as CustomEvent).detail ?? undefined);
  window.addEventListener(name, heard);
  return () => window.removeEventListener(name, heard);
}
