import type { AnswersOf } from '../contract/commands/index.ts';
import type { SidecarEvent } from '../contract/events.ts';
import type { CategoryBundle } from './categories.ts';
import type { Script } from './protocol/script.ts';
import type { Records } from './records.ts';

/** What every command works with. */
export interface Sidecar {
  /** The project root. */
  root: string;
  records: Records;
  categories: CategoryBundle;
  /** The switches as they stand now. */
  script(): Script;
  /** Says something that nobody asked for. */
  emit(event: SidecarEvent): void;
}

/** Commands and the functions that answer them. A family declares its own with `satisfies Answers`. */
export type Answers = Partial<AnswersOf<'sidecar', Sidecar>>;
