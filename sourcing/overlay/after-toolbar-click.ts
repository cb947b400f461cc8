import { sellerText } from '../../contract/seller-texts/index.ts';
import type { SourcingStatus } from '../../contract/sourcing/offers.ts';
import type { SourcingEvent } from '../../contract/sourcing/records.ts';
import { isDiskFull, messageOf } from '../../platform/failure.ts';
import { Refusal } from '../../platform/refusal.ts';
import type { Notice, ToolbarAction } from './in-page.ts';

/** Carries out what the seller clicks in the toolbar, and knows what to say about it there. */
export interface ToolbarClicks {
  /** The offer of a click is being read. */
  readonly isReading: boolean;
  /** What the last click has done. */
  readonly outcome: Notice | null;
  carryOut(action: ToolbarAction, links: string[]): Promise<void>;
  /** The seller has gone on. */
  forget(): void;
}

interface Surroundings {
  status(): Promise<SourcingStatus>;
  carryOut(action: ToolbarAction, urls: string[]): Promise<unknown>;
  tell(event: SourcingEvent): void;
}

/** Why something has failed stays until the seller goes on. */
const DONE_MS = 6000;

export function createToolbarClicks({ status, carryOut, tell }: Surroundings): ToolbarClicks {
  let isReading = false;
  let said: { notice: Notice; until: number } | undefined;

  function say(text: string | undefined, { isUrgent = false, until = Number.POSITIVE_INFINITY } = {}): void {
    said = text ? { notice: { text, isUrgent }, until } : undefined;
  }

  /** Of the others, the status tells. */
  async function outcomeOf(action: ToolbarAction): Promise<string | undefined> {
    if (action === 'stop') return '已停止采集';
    if (action !== 'resume') return undefined;
    const { batch_remaining, is_collecting } = await status();
    return batch_remaining > 0 || is_collecting ? '已继续采集' : '没有等着采集的商品';
  }

  return {
    get isReading() {
      return isReading;
    },
    get outcome() {
      return said && Date.now() < said.until ? said.notice : null;
    },
    async carryOut(action, links) {
      say(undefined);
      if (action === 'collect') isReading = true;
      try {
        await carryOut(action, links);
        say(await outcomeOf(action), { until: Date.now() + DONE_MS });
      } catch (error) {
        const message = failureText(error);
        say(message, { isUrgent: true });
        tell({ type: 'sourcing1688.status', needs_review: true, message });
      } finally {
        if (action === 'collect') isReading = false;
      }
    },
    forget: () => say(undefined),
  };
}

/** One line for the seller. */
export function failureText(error: unknown): string {
  const isForSellers = error instanceof Refusal || isDiskFull(error);
  return isForSellers ? sellerText(messageOf(error)).slice(0, 150) : '没有成功，请再试一次';
}
