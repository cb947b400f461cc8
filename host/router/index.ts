import type { DisplayCommand, Palette } from '../../contract/appearance.ts';
import {
  type CommandType,
  HOST_ONLY_COMMANDS,
  type Payload,
  type PayloadArguments,
  type ResultOf,
  ROUTER_COMMANDS,
} from '../../contract/commands/index.ts';
import type { CommanderUiRequest } from '../../contract/events.ts';
import { isRecord, requiredText } from '../../contract/payload.ts';
import type { Collaborators } from '../collaborators.ts';
import { pickFolder, pickImages, publish, readLink } from './drafts.ts';
import { replaceMainImage } from './manual-main-image.ts';
import {
  bindRound,
  changeText,
  cloneRound,
  createRound,
  prepareValidationSource,
  validationSourceStatus,
} from './rounds.ts';
import { createScreenRequests } from './screen-requests.ts';
import { shareSku } from './shared-sku.ts';
import { dispatchToWorkbench } from './workbench.ts';

export interface Router {
  /** For the host's own modules. */
  invoke<T extends CommandType>(type: T, ...payload: PayloadArguments<T>): Promise<ResultOf<T>>;
  /** For what the page sends, whatever it is. */
  fromPage(message: unknown): Promise<unknown>;
  /** Has the screens carry out a step of the task commander; settles with their answer. */
  requestUI(request: CommanderUiRequest): Promise<unknown>;
}

interface Request {
  type: string;
  payload: Payload;
  fromPage: boolean;
}

type Match = (request: Request) => boolean;
type Row = [matches: Match, answer: (payload: Payload, type: string) => unknown];

const hostOnly = new Set<string>(HOST_ONLY_COMMANDS);
const known = new Set<string>(ROUTER_COMMANDS);

/** Every command passes here. The first row that matches answers. */
export function createRouter(collaborators: Collaborators): Router {
  const host = { ...collaborators, invoke };
  const screens = createScreenRequests(host.postEvent);
  const imageGenerator = onFirstUse(host.createImageGenerator);
  const sourcing = onFirstUse(() =>
    host.sourcing.create({ invoke: invokeForSourcing, send: host.postEvent }),
  );

  const rows: Row[] = [
    [request => request.fromPage && isNotForPages(request), () => refuse('IPC command denied')],
    [round('v2_provider_result'), () => refuse('私有图片回传只允许桌面主进程调用')],
    [round('v2_image_result'), () => refuse('私有图片回传只允许桌面主进程调用')],
    [is('commander.ui_result'), payload => screens.settle(payload)],
    [({ type }) => !known.has(type), (_, type) => refuse(`不支持的命令：${type}`)],
    [is('ui.error.log'), logUIError],
    [family('updates.'), (_, type) => host.updates.invoke(type)],
    // What the host has begun may finish; nothing new comes in.
    [({ fromPage }) => fromPage && host.updates.installing(), () => refuse('正在准备安装更新，请稍候')],

    [is('window.theme'), ({ theme }) => host.theme(theme as Palette)],
    [is('window.display'), payload => host.display(payload as DisplayCommand)],
    [is('app.info'), () => host.appInfo],
    [is('help.feishu_pdf'), () => host.openHelp()],
    [is('builder.ai_image'), payload => imageGenerator().generate(payload)],
    [family('sourcing1688.'), (payload, type) => sourcing().dispatch(type, payload)],
    [family('sop.'), (payload, type) => dispatchToWorkbench(host, type, payload)],

    [is('builder.pick_folder'), payload => pickFolder(host, payload)],
    [is('builder.pick_images'), payload => pickImages(host, payload)],
    [is('builder.link_logout'), () => host.productReader.logout()],
    [is('builder.link_read'), payload => readLink(host, payload)],
    [fromThePage('builder.commit'), payload => publish(host, 'builder.commit', payload)],
    [fromThePage('builder.authorize'), payload => publish(host, 'builder.authorize', payload)],

    [round('v2_create'), payload => createRound(host, payload)],
    [round('v2_prepare_validation_source'), payload => prepareValidationSource(host, payload)],
    [round('v2_validation_source_status'), payload => validationSourceStatus(host, payload)],
    [round('v2_sku_shared'), payload => shareSku(host, payload)],
    [round('v2_title', { except: ['switch', 'query_origin'] }), payload => changeText(host, payload)],
    [round('v2_sku', { except: ['generate', 'get', 'query'] }), payload => changeText(host, payload)],
    [round('v2_image_manual_replace'), payload => replaceMainImage(host, payload)],
    [round('v2_bind'), payload => bindRound(host, payload)],
    [round('v2_clone'), payload => cloneRound(host, payload)],

    [() => true, (payload, type) => host.invokeSidecar(type, payload)],
  ];

  return { invoke, fromPage, requestUI: screens.ask };

  function invoke<T extends CommandType>(type: T, ...payload: PayloadArguments<T>): Promise<ResultOf<T>>;
  function invoke(type: string, payload: unknown = {}): Promise<unknown> {
    return serve(type, payload, false);
  }

  async function fromPage(message: unknown): Promise<unknown> {
    if (!isRecord(message) || typeof message.type !== 'string') throw new Error('请求格式有误，请刷新后重试');
    if (hostOnly.has(message.type)) throw new Error('IPC command denied');
    return serve(message.type, message.payload, true);
  }

  async function serve(type: string, received: unknown, fromPage: boolean): Promise<unknown> {
    if (!isRecord(received)) throw new Error('请求格式有误，请刷新后重试');
    const payload = type === 'tasks.multi_link' ? untrusted(received) : received;
    const request = { type, payload, fromPage };
    for (const [matches, answer] of rows) if (matches(request)) return answer(payload, type);
  }

  function logUIError(record: Payload): { recorded: true } {
    host.startupLog(host.formatUIError(record));
    return { recorded: true };
  }

  /** The sourcing desktop keeps its records in the sidecar; all else that it wants passes the rows. */
  function invokeForSourcing(type: string, payload: Payload): Promise<unknown> {
    const name = type.slice(type.indexOf('.') + 1);
    if (host.sourcing.dataCommands.includes(name)) return host.invokeSidecar(type, payload);
    return serve(type, payload, false);
  }
}

function is(type: CommandType): Match {
  return request => request.type === type;
}

function fromThePage(type: CommandType): Match {
  return request => request.fromPage && request.type === type;
}

function family(prefix: string): Match {
  return request => request.type.startsWith(prefix);
}

/** An action on a multi-link round, but for the operations that are none of the host's business. */
function round(action: string, { except = [] }: { except?: readonly unknown[] } = {}): Match {
  return ({ type, payload }) =>
    type === 'tasks.multi_link' && payload.action === action && !except.includes(payload.operation);
}

/** Steps of a round that local clients take, with the seller's consent, or the host itself. */
function isNotForPages({ type, payload: { action } }: Request): boolean {
  const others = /^v2_(pending_\w+|review|confirm_images|next_gate|clone_frozen|binding_identity)$/;
  return type === 'tasks.multi_link' && others.test(String(action));
}

/** What the sidecar trusts comes from the router's own rows, never from whoever sends the command. */
function untrusted(payload: Payload): Payload {
  requiredText(payload, 'action');
  return Object.fromEntries(Object.entries(payload).filter(([key]) => !key.startsWith('_trusted_')));
}

function refuse(message: string): never {
  throw new Error(message);
}

function onFirstUse<T extends object>(make: () => T): () => T {
  let made: T | undefined;
  return () => {
    made ??= make();
    return made;
  };
}
