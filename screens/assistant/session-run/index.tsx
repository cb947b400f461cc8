import type { AssistantJob } from '../../../contract/assistant.ts';

/** The run and the jobs of the open session. The details of a job can be opened from elsewhere. */
export function AgentSessionRunView({
  busy,
  job,
  openJob,
}: {
  busy: boolean;
  /** The id of the job whose details are open. */
  job?: string;
  openJob(id?: string): void;
}) {
  void [busy, job, openJob];
  return <section />;
}

/** What the assistant writes now or waits for, with one button that leads to it. Beside the conversation. */
export function CurrentWork({ openJob }: { openJob(job: AssistantJob): void }) {
  void openJob;
  return <section />;
}
