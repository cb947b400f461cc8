import { setTimeout as pause } from 'node:timers/promises';
import type { ImageProfile } from '../../../contract/images/channels.ts';
import { isFilled } from '../../../contract/payload.ts';
import { refuse } from '../../../platform/refusal.ts';
import { ProviderError } from '../provider-error.ts';
import { type QueriedTask, queryTask, readCredential } from '../sop-jimeng/index.ts';
import type { ImageTransport } from '../transport.ts';
import { type ChannelOptions, type CredentialSource, keyText, sourceOf } from './channel-and-key.ts';
import type { ServiceChannel, TaskQuery, TaskState } from './order-types.ts';
import type { RequestRecord, RequestRecords } from './request-records.ts';
import { channelOf } from './same-request.ts';

export interface TaskOptions extends ChannelOptions {
  request: ImageTransport;
}

/** A task that a service has taken on. No new one is ever submitted from here. */
export interface Task {
  id: string;
  channel: ServiceChannel & Pick<ImageProfile, 'poll_interval_ms'>;
  source: CredentialSource;
}

export interface WaitOptions extends TaskOptions {
  isStopping(): boolean;
}

type PictureAnswer = Extract<QueriedTask, { done: true }>['response'];

/** Most tasks take less than a minute. With a slower one, the other pictures of a plan needn't wait. */
export const PATIENCE = { task_ms: 180_000 };
/** One after the other. A single one can be a moment without a network. */
const MOST_FAILURES = 3;
const WATCH_MS = 500;
const USUAL_PAUSE_MS = 1000;
const SHORTEST_PAUSE_MS = 10;
const LONGEST_PAUSE_MS = 10_000;

/** Asks once for the task of a request, or for another one with its channel. */
export async function query(
  wanted: TaskQuery,
  options: TaskOptions & { records: RequestRecords },
): Promise<TaskState> {
  const known = wanted.request_id ? await options.records.read(wanted.request_id) : undefined;
  const task = await findTask(known, wanted, options);
  const answer = await ask(task, options);
  return answer.done
    ? { state: 'completed', provider_task_id: task.id, response: answer.response }
    : { state: 'pending', provider_task_id: task.id };
}

/** The task of a request, or another one with its channel. */
export async function findTask(
  known: RequestRecord | undefined,
  { profile_id, provider_task_id }: TaskQuery,
  { channels }: TaskOptions,
): Promise<Task> {
  const id = provider_task_id || known?.provider_task_id;
  const channelId = profile_id || known?.profile_id;
  const listed = (await channels.list()).find(channel => channel.id === channelId);
  const channel = listed ?? (known && channelOf(known));
  if (!isFilled(id) || channel?.protocol !== 'jimeng46_cv') throw refuse('没有可以查询的即梦任务');
  return { id, channel, source: known?.credential_source ?? sourceOf(channel) };
}

/** Asks again and again until the picture is there. Undefined when it takes too long. A later call can go on asking. */
export async function awaitTask(task: Task, options: WaitOptions): Promise<PictureAnswer | undefined> {
  const stop = new AbortController();
  const watch = setInterval(() => options.isStopping() && stop.abort(), WATCH_MS);
  const request: ImageTransport = (url, { signal, ...rest } = {}) =>
    options.request(url, { ...rest, signal: AbortSignal.any([stop.signal, ...(signal ? [signal] : [])]) });
  const deadline = performance.now() + PATIENCE.task_ms;
  let failures = 0;
  let wait = Math.max(SHORTEST_PAUSE_MS, Number(task.channel.poll_interval_ms) || USUAL_PAUSE_MS);
  try {
    while (true) {
      const answer = await ask(task, { ...options, request }).catch(error => {
        failures += 1;
        if (failures === MOST_FAILURES || isWithoutPicture(error)) throw error;
      });
      if (answer) failures = 0;
      if (answer?.done) return answer.response;
      if (performance.now() + wait > deadline) return undefined;
      await pause(wait, undefined, { signal: stop.signal });
      wait = Math.min(wait * 1.5, Math.max(wait, LONGEST_PAUSE_MS));
    }
  } catch (error) {
    if (stop.signal.aborted) return undefined;
    throw error;
  } finally {
    clearInterval(watch);
  }
}

/** Whether the task will never give a picture. After any other failure, it can be asked for again. */
export function isWithoutPicture(failure: unknown): boolean {
  return failure instanceof ProviderError && failure.code === 'PROVIDER_OUTCOME_UNKNOWN';
}

async function ask({ id, channel, source }: Task, options: TaskOptions): Promise<QueriedTask> {
  return queryTask(id, readCredential(await keyText(channel, source, options)), options.request);
}
