import type { AppInfo } from '../contract/app.ts';
import type { DisplayCommand, DisplayState, Palette } from '../contract/appearance.ts';
import type { Payload } from '../contract/commands/index.ts';
import type { SidecarEvent } from '../contract/events.ts';
import type { Desktop } from '../platform/desktop/index.ts';
import type { Preparation, SkuSources } from './sop-api/neighbours.ts';
import { refuse } from './sop-api/refusal.ts';
import type { ImageConnector } from './sop-host/index.ts';
import type { ProductEntry } from './sop-workbench/index.ts';

/** Everything that the router hands a command to. Each of them checks the fields it reads itself. */
export interface Collaborators {
  /** The project root. */
  root: string;
  appInfo: AppInfo;
  /** Straight to the sidecar, past the router's rows. */
  invokeSidecar(type: string, payload: Payload): Promise<unknown>;
  /** Posts to the page; false when there is no window to post to. */
  postEvent(message: SidecarEvent): boolean;
  startupLog(message: string): void;
  formatUIError(record: unknown): string;
  /** Serves `window.display`; fails until the window stands. */
  display(command: DisplayCommand): Promise<DisplayState>;
  /** Colours the window, then announces its display state again. */
  theme(name: Palette): Promise<{ theme: Palette }>;
  openHelp(): Promise<unknown>;
  desktop: Pick<Desktop, 'chooseFiles' | 'chooseFolder'>;
  updates: {
    invoke(type: string): Promise<unknown>;
    /** True while an update is being prepared for installing. */
    installing(): boolean;
  };
  /** Settles once the workbench has started, with nothing when it could not. */
  workbench(): Promise<Workbench | undefined>;
  productReader: { read(url: string): Promise<unknown>; logout(): Promise<unknown> };
  sourcing: Sourcing;
  createImageGenerator(): { generate(payload: Payload): Promise<unknown> };
  createSharedSku(round: SharedSkuRound): (payload: Payload) => Promise<unknown>;
}

export interface Workbench {
  dispatch(type: string, payload: Payload): Promise<unknown>;
  freezeSource(jobId: string): Promise<unknown>;
  previewSkuCopy(jobId: string, rules: unknown): Promise<unknown>;
  prepareValidationSource(jobId: string, payload: Payload): Promise<unknown>;
  validationSourceStatus(jobId: string, payload: Payload): Promise<unknown>;
}

export interface Sourcing {
  /** Names, without the family's prefix, of the commands that only the sidecar's records answer. */
  dataCommands: readonly string[];
  create(options: {
    invoke(type: string, payload: Payload): Promise<unknown>;
    send(message: SidecarEvent): void;
  }): { dispatch(type: string, payload: Payload): Promise<unknown> };
}

/** One link of a multi-link round, as the shared SKU texts read and change it. */
export interface SharedSkuRound {
  state(): Promise<unknown>;
  action(payload: Payload): Promise<unknown>;
  commit(payload: Payload, result: unknown): Promise<unknown>;
  /** What the user chose in a dialog of the host, and no payload can bring along. */
  trusted: { import_record?: unknown };
}

/** Answers for the subsystems that the program doesn't have yet. A subsystem takes its line's place. */
export const unopened = {
  productReader: { read: () => unavailable('商品链接读取'), logout: () => unavailable('商品链接读取') },
  sourcing: { dataCommands: [], create: () => ({ dispatch: () => unavailable('1688采购') }) },
  createImageGenerator: () => ({ generate: () => unavailable('AI生图') }),
  createSharedSku: () => () => unavailable('多链接规格文案'),
} satisfies Partial<Collaborators>;

/** The same for what the listing jobs and the workbench hand on. A job without a preparation needs none of it. */
export const unopenedWorkbench = {
  preparation: {
    handle: () => unavailable('商品方案'),
    attach: () => unavailable('商品方案'),
    gate: async job => job.preparation && unavailable('商品方案'),
    view: () => unavailable('商品方案'),
  } satisfies Preparation,
  sources: {
    copySku: () => unavailable('规格文案'),
    freeze: () => unavailable('多链接'),
    previewPrefixSuffix: () => unavailable('多链接规格文案'),
  } satisfies SkuSources,
  productEntry: {
    source: () => unavailable('商品方案'),
    start: () => unavailable('商品方案'),
    templatePreview: () => unavailable('商品资料模板'),
    referencePreview: () => unavailable('参考商品读取'),
  } satisfies ProductEntry,
  imagePrompt: () => unavailable('图片指令'),
  imageConnector: { dispatch: () => unavailable('AI图片') } satisfies ImageConnector,
  validation: {
    prepareValidationSource: () => unavailable('多链接'),
    validationSourceStatus: async () => ({ ready: false, reason: '多链接功能尚未开放' }),
  },
};

/** The same for the sidecar's messages that the host answers itself. */
export const unopenedMessages = {
  'multi_link.image_request': () => unavailable('多链接图片'),
  'multi_link.sku_preview_request': () => unavailable('多链接规格文案'),
};

async function unavailable(feature: string): Promise<never> {
  throw refuse(`${feature}功能尚未开放`, 503);
}
