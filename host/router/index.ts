import type { CommanderUiRequest } from '../../contract/commander.ts';
import {
  COMMANDS,
  type CommandsTo,
  type CommandType,
  type Invoke,
  isCommand,
  type Payload,
  type PayloadArguments,
  type ResultOf,
} from '../../contract/commands/index.ts';
import { isRecord, requiredText } from '../../contract/payload.ts';
import { NOT_UNDERSTOOD } from '../../contract/recognized-messages.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Host, HostAnswers } from '../collaborators.ts';
import { readyWorkbench } from '../ready-workbench.ts';
import { shellCommands } from '../shell.ts';
import { createScreenRequests } from './screen-requests.ts';

export interface Router {
  /** For the host's own modules. */
  invoke: Invoke;
  /** For everything that the page sends, also when it is malformed. */
  fromPage(message: unknown): Promise<unknown>;
  /** Lets the page carry out a step of the task commander, and waits for its answer. */
  requestUI(request: CommanderUiRequest): Promise<unknown>;
}

type Answer = (payload: Payload, host: Host) => unknown;

/** Actions on a multi-link round that only local clients or the host itself may take. */
const NOT_FOR_PAGES = /^v2_(pending_\w+|review|confirm_images|next_gate|clone_frozen|binding_identity)$/;
/** The page may send these also while an update is being prepared. */
const WHILE_INSTALLING: readonly CommandType[] = [
  'updates.status',
  'updates.check',
  'updates.download',
  'updates.install',
  'ui.error.log',
  'commander.ui_result',
];

/** All commands go through the router. */
export function createRouter(surroundings: Omit<Host, 'invoke' | 'screens'>): Router {
  const screens = createScreenRequests(surroundings.postEvent);
  const host: Host = { ...surroundings, invoke, screens };
  return { invoke, fromPage, requestUI: screens.ask };

  function invoke<T extends CommandType>(type: T, ...payload: PayloadArguments<T>): Promise<ResultOf<T>>;
  function invoke(type: string, payload: unknown = {}): Promise<unknown> {
    return serve(type, payload, 'host');
  }

  async function fromPage(message: unknown): Promise<unknown> {
    if (!isRecord(message) || typeof message.type !== 'string') throw refuse(NOT_UNDERSTOOD);
    return serve(message.type, message.payload, 'page');
  }

  /** Checks first whether the command is allowed. Then the sidecar or a function of the host answers it. */
  async function serve(type: string, payload: unknown, sender: 'page' | 'host'): Promise<unknown> {
    const byPage = sender === 'page';
    if (byPage && isNotForPages(type, payload)) throw refuse('IPC command denied');
    if (!isRecord(payload)) throw refuse(NOT_UNDERSTOOD);
    if (!isCommand(type)) throw refuse(`不支持的命令：${type}`);
    // The host's own modules may finish their work, but the page can't start anything new.
    if (byPage && host.updates.installing() && !WHILE_INSTALLING.includes(type))
      throw refuse('正在准备安装更新，请稍候');
    if (byPage && (type === 'builder.commit' || type === 'builder.authorize')) {
      const { jobs } = await readyWorkbench(host);
      return jobs.publishDraft(type, requiredText(payload, 'id'));
    }

    if (COMMANDS[type].server === 'sidecar')
      return host.invokeSidecar(type as CommandsTo<'sidecar'>, payload);
    const answer = await findAnswer(type as CommandsTo<'host'>);
    return answer(payload, host);
  }
}

function isNotForPages(type: string, payload: unknown): boolean {
  if (type === 'tasks.multi_link' && isRecord(payload)) return NOT_FOR_PAGES.test(String(payload.action));
  return isCommand(type) && COMMANDS[type].sender === 'host';
}

/** The shell's functions are loaded with the program. All others are loaded with the first command that needs one. */
async function findAnswer(type: CommandsTo<'host'>): Promise<Answer> {
  const loaded: Partial<HostAnswers> = shellCommands;
  const answer = loaded[type] ?? (await import('../commands.ts')).hostCommands[type];
  return answer as Answer;
}
