import type { AnswersOf } from '../contract/commands/index.ts';
import type { SidecarEvent } from '../contract/events.ts';
import type { CategoryBundle } from './categories.ts';
import type { Records } from './database.ts';
import type { Script } from './protocol/script.ts';

/** What every command works with. */
export interface Sidecar {
  /** The project root. */
  root: string;
  records: Records;
  categories: CategoryBundle;
  /** The present state of the test switches. */
  script(): Script;
  /** Sends a line that answers no request. */
  emit(event: SidecarEvent): void;
}

/** Commands and the functions that answer them. Each module declares its own with `satisfies Answers`. */
export type Answers = Partial<AnswersOf<'sidecar', Sidecar>>;
