import type { CommanderUiRequest } from '../../contract/commander.ts';
import {
  COMMANDS,
  type CommandsTo,
  type CommandType,
  isCommand,
  type Payload,
  type PayloadArguments,
  type ResultOf,
} from '../../contract/commands/index.ts';
import { isRecord, requiredText } from '../../contract/payload.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Host } from '../collaborators.ts';
import { readyWorkbench } from '../ready-workbench.ts';
import { shellCommands } from '../shell.ts';
import { createScreenRequests } from './screen-requests.ts';

export interface Router {
  /** For the host's own modules. */
  invoke<T extends CommandType>(type: T, ...payload: PayloadArguments<T>): Promise<ResultOf<T>>;
  /** For what the page sends, whatever it is. */
  fromPage(message: unknown): Promise<unknown>;
  /** Has the screens carry out a step of the task commander; settles with their answer. */
  requestUI(request: CommanderUiRequest): Promise<unknown>;
}

type Answer = (payload: Payload, host: Host) => unknown;

/** Steps of a multi-link round that local clients take, with the seller's consent, or the host itself. */
const NOT_FOR_PAGES = /^v2_(pending_\w+|review|confirm_images|next_gate|clone_frozen|binding_identity)$/;
/** The page sends these also while an update is being prepared. */
const WHILE_INSTALLING = /^(?:updates\.\w+|ui\.error\.log|commander\.ui_result)$/;
/** With these a seller publishes a draft from its page. */
const PUBLISHING: readonly string[] = ['builder.commit', 'builder.authorize'] satisfies CommandType[];

/** Every command passes here. What may not pass is refused first; then its server answers. */
export function createRouter(surroundings: Omit<Host, 'invoke' | 'screens'>): Router {
  const screens = createScreenRequests(surroundings.postEvent);
  const host: Host = { ...surroundings, invoke, screens };
  return { invoke, fromPage, requestUI: screens.ask };

  function invoke<T extends CommandType>(type: T, ...payload: PayloadArguments<T>): Promise<ResultOf<T>>;
  async function invoke(type: string, payload: unknown = {}): Promise<unknown> {
    return serve(type, payload);
  }

  async function fromPage(message: unknown): Promise<unknown> {
    if (!isRecord(message) || typeof message.type !== 'string') throw refuse('请求格式有误，请刷新后重试');
    const { type, payload } = message;
    if (isNotForPages(type, payload)) throw refuse('IPC command denied');
    // What the host has begun may finish; nothing new comes in.
    if (host.updates.installing() && !WHILE_INSTALLING.test(type)) throw refuse('正在准备安装更新，请稍候');
    if (PUBLISHING.includes(type) && isRecord(payload)) await checkPublish(payload);
    return serve(type, payload);
  }

  async function serve(type: string, payload: unknown): Promise<unknown> {
    if (!isRecord(payload)) throw refuse('请求格式有误，请刷新后重试');
    if (!isCommand(type)) throw refuse(`不支持的命令：${type}`);
    if (COMMANDS[type].server === 'sidecar') return host.invokeSidecar(type, payload);
    const answer = (await findAnswer(type as CommandsTo<'host'>)) as Answer;
    return answer(payload, host);
  }

  /** A draft that belongs to a product plan must be ready there. */
  async function checkPublish(payload: Payload): Promise<void> {
    const builder_id = requiredText(payload, 'id');
    const { jobs } = await readyWorkbench(host);
    await jobs.checkPublish({ builder_id });
  }
}

function isNotForPages(type: string, payload: unknown): boolean {
  if (type === 'tasks.multi_link' && isRecord(payload)) return NOT_FOR_PAGES.test(String(payload.action));
  return isCommand(type) && COMMANDS[type].sender === 'host';
}

/** Most of the host's code is read with the first command that needs it: the first page waits for none of it. */
async function findAnswer(type: CommandsTo<'host'>): Promise<unknown> {
  if (Object.hasOwn(shellCommands, type)) return shellCommands[type as keyof typeof shellCommands];
  const { hostCommands } = await import('../commands.ts');
  return hostCommands[type];
}
