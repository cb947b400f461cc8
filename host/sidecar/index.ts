import { SIDECAR_OVER, type SidecarEvent } from '../../contract/events.ts';
import { messageOf } from '../../platform/failure.ts';
import type { Paths } from '../paths.ts';
import type { Log } from '../startup-log.ts';
import { type SidecarCommand, sidecarCommand, sidecarEnvironment } from './command.ts';
import { type Run, startRun } from './run.ts';

export interface Sidecar {
  /** Starts the child when none runs. A refusal keeps the sidecar's message and `code`. */
  invoke(type: string, payload?: object): Promise<unknown>;
  /**
   * What a child that runs says; nothing when none does. The question is no open request: it holds nothing up when it
   * is never answered.
   */
  ask(type: string): Promise<unknown>;
  /** What is run. */
  command: SidecarCommand;
  /** Those that were sent less than so many milliseconds ago. */
  openRequests(age?: number): number;
  /**
   * Ends the child's input and settles when the child is gone, at once when there is none; with `force` the child
   * is killed after 5 seconds. The next request starts a new one.
   */
  end(options?: { force: boolean }): Promise<void>;
}

export interface SidecarOptions extends Paths {
  /** Asked before each start, which fails with its error. */
  machineId(): string | Promise<string>;
  recoveryFaults: boolean;
  log: Log;
  /** Takes every message for the page, and after the last one of a child that it is over. */
  post(event: SidecarEvent): void;
  /** Take the messages that the host answers itself. */
  handlers: Record<keyof typeof FAILED_ANSWER, (message: never) => Promise<unknown>>;
}

/** How the log names an answer of the host that failed, by the type of the sidecar's message. */
const FAILED_ANSWER = {
  'multi_link.image_request': 'multi-link image response requires recovery ',
  'multi_link.sku_preview_request': 'multi-link SKU preview response requires recovery ',
  'commander.desktop_action': '',
};

export function createSidecar(options: SidecarOptions): Sidecar {
  const { root, resources, recoveryFaults, log, post, handlers } = options;
  const command = sidecarCommand(options);
  /** The run that takes requests. */
  let current: Promise<Run> | undefined;
  /** With those that were told to end and are still at it. */
  const runs = new Set<Promise<Run>>();
  /** Those of them that have started. */
  const started = new Set<Run>();
  /** Requests that wait for a child to start. */
  let waiting = 0;
  /** How often it has ended by itself in a row. */
  let deaths = 0;
  let revival: NodeJS.Timeout | undefined;

  async function start(): Promise<Run> {
    const machineId = await options.machineId();
    const env = sidecarEnvironment(options, { machineId, recoveryFaults });
    return startRun({ ...command, root, resources, env, log, onEvent });
  }

  async function follow(run: Promise<Run>): Promise<void> {
    runs.add(run);
    const retire = () => {
      const unexpected = current === run;
      if (unexpected) current = undefined;
      return unexpected;
    };
    try {
      const child = await run;
      started.add(child);
      const began = Date.now();
      await child.retired;
      if (retire()) revive(Date.now() - began);
      await child.over;
      started.delete(child);
      post({ type: SIDECAR_OVER });
    } catch {
      if (retire()) revive(0);
    }
    runs.delete(run);
  }

  /** Plans wait in the sidecar for their time: it doesn't stay away until somebody asks for it. */
  function revive(lifetime: number): void {
    deaths = lifetime > LONGEST_PAUSE ? 1 : deaths + 1;
    revival = setTimeout(() => void invoke('system.ping').catch(() => {}), pauseAfter(deaths)).unref();
  }

  async function invoke(type: string, payload: object = {}): Promise<unknown> {
    if (!current) {
      clearTimeout(revival);
      current = start();
      void follow(current);
    }
    waiting += 1;
    let run: Run;
    try {
      run = await current;
    } finally {
      waiting -= 1;
    }
    return run.request(type, payload);
  }

  function onEvent(event: SidecarEvent): void {
    if (isKept(event.type)) void answer(event.type, event);
    else post(event);
  }

  async function answer(type: keyof typeof FAILED_ANSWER, message: SidecarEvent): Promise<void> {
    try {
      await handlers[type](message as never);
    } catch (error) {
      log(`${FAILED_ANSWER[type]}${messageOf(error)}`);
    }
  }

  return {
    invoke,
    // As if it was sent before all that `openRequests` counts.
    ask: async type => (await current)?.request(type, {}, Number.NEGATIVE_INFINITY),
    command,
    openRequests(age = Number.POSITIVE_INFINITY) {
      const since = Date.now() - age;
      return [...started].reduce((count, run) => count + run.openRequests(since), waiting);
    },
    async end({ force } = { force: false }) {
      current = undefined;
      clearTimeout(revival);
      const ended = [...runs].map(run =>
        run.then(
          ({ end }) => end({ force }),
          () => {},
        ),
      );
      await Promise.all(ended);
    },
  };
}

/** In milliseconds. One that ends again and again is given more and more time. */
function pauseAfter(deaths: number): number {
  return Math.min(1000 * 2 ** deaths, LONGEST_PAUSE);
}

const LONGEST_PAUSE = 60_000;

function isKept(type: string | undefined): type is keyof typeof FAILED_ANSWER {
  return type !== undefined && Object.hasOwn(FAILED_ANSWER, type);
}
