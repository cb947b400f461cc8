import type { CommanderTask } from '../../../contract/commander.ts';

interface Props {
  plan?: CommanderTask;
  /** Reads the list of tasks again. */
  onRefresh(): Promise<unknown>;
  busy?: boolean;
}

/** A task with its steps, and what the seller can do with it. */
export function AgentPlanCard({ plan }: Props) {
  return <section>{plan?.title}</section>;
}
