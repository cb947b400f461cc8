import { setTimeout as pause } from 'node:timers/promises';
import type { ImageProfile } from '../../../contract/image-profiles.ts';
import { isFilled } from '../../../contract/payload.ts';
import { JIMENG } from '../../../contract/service-addresses.ts';
import { refuse } from '../../../platform/refusal.ts';
import { call, type QueriedTask, queried, REQ_KEY, readCredential } from '../sop-jimeng/index.ts';
import type { ImageTransport } from '../transport.ts';
import { channelOf } from './bound-channel.ts';
import { type ChannelOptions, type CredentialSource, keyText, sourceOf } from './channel.ts';
import type { ServiceChannel, TaskQuery, TaskState } from './request.ts';
import type { RequestRecord, RequestRecords } from './request-records.ts';

export interface TaskOptions extends ChannelOptions {
  request: ImageTransport;
}

/** A task that a service has taken on earlier. No new one is ever submitted from here. */
export interface Task {
  id: string;
  channel: ServiceChannel & Pick<ImageProfile, 'poll_interval_ms'>;
  source: CredentialSource;
}

const LONGEST_WAIT_MS = 60_000;
const USUAL_PAUSE_MS = 1000;
const SHORTEST_PAUSE_MS = 10;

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

/** Asks again and again until the picture is there. A later call can go on asking. */
export async function awaitTask(task: Task, options: TaskOptions) {
  const interval = Number(task.channel.poll_interval_ms) || USUAL_PAUSE_MS;
  const deadline = performance.now() + LONGEST_WAIT_MS;
  while (performance.now() < deadline) {
    const answer = await ask(task, options);
    if (answer.done) return answer.response;
    await pause(Math.min(USUAL_PAUSE_MS, Math.max(SHORTEST_PAUSE_MS, interval)));
  }
  throw refuse('即梦任务查询超时，结果未知；不自动重提');
}

async function ask({ id, channel, source }: Task, options: TaskOptions): Promise<QueriedTask> {
  const credential = readCredential(await keyText(channel, source, options));
  const body = { req_key: REQ_KEY, task_id: id, req_json: JSON.stringify({ return_url: true }) };
  return queried(await call(JIMENG.query, body, credential, options.request));
}
