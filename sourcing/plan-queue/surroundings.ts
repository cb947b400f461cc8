import type { Invoke } from '../../contract/commands/index.ts';
import type { SourcingEvent } from '../../contract/sourcing/records.ts';
import type { Question } from '../../platform/desktop/index.ts';
import type { OfferRecords } from './records.ts';

/** What becomes of an offer in the workbench. It is reached only by commands. */
export interface PlanSurroundings {
  root: string;
  invoke: Invoke;
}

export interface RunSurroundings extends PlanSurroundings {
  records: OfferRecords;
  tell(event: SourcingEvent): void;
  /**
   * Asks the seller about a record. The index of the chosen button; undefined when nothing new may begin before there is an
   * answer.
   */
  ask(id: string, question: Question): Promise<number | undefined>;
  /** Not when the program ends, or prepares an update. */
  mayGoOn(): boolean;
  /** Ends early when nothing new may begin. */
  wait(ms: number): Promise<void>;
  now(): number;
}
