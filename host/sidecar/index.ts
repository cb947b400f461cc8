import { SIDECAR_OVER, type SidecarEvent } from '../../contract/events.ts';
import { messageOf } from '../../platform/failure.ts';
import { refuse } from '../../platform/refusal.ts';
import type { Paths } from '../paths.ts';
import type { Log } from '../startup-log.ts';
import { type SidecarCommand, sidecarCommand, sidecarEnvironment } from './executable.ts';
import { type Run, startRun } from './process.ts';

export interface Sidecar {
  /** Sends a command, and starts the sidecar when it isn't running. An error has the sidecar's message and `code`. */
  invoke(type: string, payload?: object): Promise<unknown>;
  /**
   * The same, but undefined when the sidecar isn't running. `openRequests` doesn't count it, so nothing has to wait for
   * its answer.
   */
  ask(type: string): Promise<unknown>;
  /** The program that is started. */
  command: SidecarCommand;
  /** The number of requests without an answer. With `maxAgeMs`, older ones don't count. */
  openRequests(maxAgeMs?: number): number;
  /**
   * Ends the sidecar's input and waits until the sidecar has ended. With `force`, it is killed after 5 seconds. The
   * next command starts it again.
   */
  end(options?: { force: boolean }): Promise<void>;
  /** The same with `force`, when the program ends. The sidecar never starts again. */
  close(): Promise<void>;
}

export interface SidecarOptions extends Paths {
  /** This and the next one are called before each start. When one fails, the start fails with the same error. */
  machineId(): string | Promise<string>;
  recoveryFaults(): boolean;
  log: Log;
  /** Takes all messages for the page. After the last message of a sidecar process comes `SIDECAR_OVER`. */
  post(event: SidecarEvent): void;
  /** The functions for the messages that the host answers itself. */
  handlers: Record<keyof typeof FAILURE_TEXTS, (message: never) => Promise<unknown>>;
}

/** The beginning of the log entry when the host fails to answer a message, by the message's type. */
const FAILURE_TEXTS = {
  'multi_link.image_request': 'multi-link image response requires recovery ',
  'multi_link.sku_preview_request': 'multi-link SKU preview response requires recovery ',
  'commander.desktop_action': '',
};

/** A sidecar that ends again and again is started after longer and longer delays, up to this one. */
const LONGEST_RESTART_DELAY_MS = 60_000;

export function createSidecar(options: SidecarOptions): Sidecar {
  const { root, resources, log, post, handlers } = options;
  const command = sidecarCommand(options);
  /** The run that takes new requests. */
  let current: Promise<Run> | undefined;
  /** All runs that aren't over: also those that were told to end. */
  const runs = new Set<Promise<Run>>();
  /** Those of them whose process has started. */
  const started = new Set<Run>();
  /** The number of requests that wait for a start. */
  let waiting = 0;
  /** How many times in a row the sidecar has ended without being told to. */
  let unexpectedExits = 0;
  let restartTimer: NodeJS.Timeout | undefined;
  let over = false;

  async function start(): Promise<Run> {
    const machineId = await options.machineId();
    const env = sidecarEnvironment(options, { machineId, recoveryFaults: options.recoveryFaults() });
    return startRun({ ...command, root, resources, env, log, onEvent });
  }

  async function watch(starting: Promise<Run>): Promise<void> {
    runs.add(starting);
    const restartIfUnexpected = (lifetimeMs: number) => {
      if (current !== starting) return;
      current = undefined;
      restartLater(lifetimeMs);
    };
    try {
      const run = await starting;
      started.add(run);
      const startedAt = Date.now();
      await run.closing;
      restartIfUnexpected(Date.now() - startedAt);
      await run.over;
      started.delete(run);
      post({ type: SIDECAR_OVER });
    } catch {
      restartIfUnexpected(0);
    }
    runs.delete(starting);
  }

  /** Schedules wait in the sidecar for their time. So it is started again even when no command needs it. */
  function restartLater(lifetimeMs: number): void {
    unexpectedExits = lifetimeMs > LONGEST_RESTART_DELAY_MS ? 1 : unexpectedExits + 1;
    const delayMs = Math.min(1000 * 2 ** unexpectedExits, LONGEST_RESTART_DELAY_MS);
    restartTimer = setTimeout(() => void invoke('system.ping').catch(() => {}), delayMs).unref();
  }

  async function invoke(type: string, payload: object = {}): Promise<unknown> {
    if (over) throw refuse('软件正在退出');
    if (!current) {
      clearTimeout(restartTimer);
      current = start();
      void watch(current);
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
    if (isForHost(event.type)) void answer(event.type, event);
    else post(event);
  }

  async function answer(type: keyof typeof FAILURE_TEXTS, message: SidecarEvent): Promise<void> {
    try {
      await handlers[type](message as never);
    } catch (error) {
      log(`${FAILURE_TEXTS[type]}${messageOf(error)}`);
    }
  }

  async function end({ force } = { force: false }): Promise<void> {
    current = undefined;
    clearTimeout(restartTimer);
    const ended = [...runs].map(run =>
      run.then(
        run => run.end({ force }),
        () => {},
      ),
    );
    await Promise.all(ended);
  }

  return {
    invoke,
    // With this time, `openRequests` never counts it.
    ask: async type => (await current)?.request(type, {}, Number.NEGATIVE_INFINITY),
    command,
    openRequests(maxAgeMs = Number.POSITIVE_INFINITY) {
      const since = Date.now() - maxAgeMs;
      return [...started].reduce((count, run) => count + run.openRequests(since), waiting);
    },
    end,
    close() {
      over = true;
      return end({ force: true });
    },
  };
}

function isForHost(type: string | undefined): type is keyof typeof FAILURE_TEXTS {
  return type !== undefined && Object.hasOwn(FAILURE_TEXTS, type);
}
