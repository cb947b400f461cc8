import { COMMANDS, type CommandsTo, type CommandType, type Invoke } from '../contract/commands/index.ts';
import type { SidecarEvent } from '../contract/events.ts';
import { leavesDoubt } from '../contract/unclear-failures.ts';
import type { Desktop } from '../platform/desktop/index.ts';
import { messageOf } from '../platform/failure.ts';
import type { Sourcing, SourcingOptions } from '../sourcing/index.ts';
import type { Host } from './collaborators.ts';
import type { LastingWork } from './lasting-work.ts';
import { withTimeLimit } from './sop-api/time-limit.ts';

/** Offers of the wholesale market. Nothing of it is loaded before the seller uses it. */
export interface HostSourcing extends LastingWork {
  load(): Promise<Sourcing>;
}

interface Surroundings
  extends Pick<Host, 'root' | 'invoke' | 'invokeSidecar'>,
    Pick<SourcingOptions, 'wait' | 'now'> {
  post(event: SidecarEvent): void;
  desktop: Pick<Desktop, 'ask'>;
  comeBack(): Promise<void>;
}

const READS: readonly CommandType[] = [
  'sourcing1688.settings_get',
  'sourcing1688.records_list',
  'sourcing1688.record_get',
];
/** The seller waits for them, and the whole queue does. All can be sent again. */
const QUICK: readonly CommandType[] = [
  ...READS,
  'sourcing1688.settings_save',
  'sourcing1688.category_preference_save',
  'sourcing1688.record_save',
  'builder.category_recommend',
];
/** Soon enough to send a lost one again before the page gives up. */
const QUICK_LIMIT_MS = 20_000;

export function openSourcing(surroundings: Surroundings): HostSourcing {
  const { root, invoke, invokeSidecar, desktop, post, comeBack, wait, now } = surroundings;
  let loading: Promise<Sourcing> | undefined;
  let sourcing: Sourcing | undefined;

  /** What the host answers together with the sidecar is asked for without the host's part. */
  const direct = ((type: keyof typeof COMMANDS, payload: never = {} as never) =>
    COMMANDS[type].server === 'both'
      ? invokeSidecar(type as CommandsTo<'sidecar'>, payload)
      : invoke(type, payload)) as Invoke;

  const limited = withTimeLimit(direct, QUICK, QUICK_LIMIT_MS);

  /** A read whose answer is lost leaves nothing in doubt. It is sent again, once. */
  const invoked = ((type: CommandType, payload: never = {} as never) =>
    limited(type, payload).catch(error => {
      if (!READS.includes(type) || !leavesDoubt(messageOf(error))) throw error;
      return limited(type, payload);
    })) as Invoke;

  async function load(): Promise<Sourcing> {
    loading ??= import('../sourcing/index.ts').then(({ create }) => {
      sourcing = create({
        root,
        comeBack,
        wait,
        now,
        ask: desktop.ask,
        invoke: invoked,
        send: event => post({ ...event }),
      });
      return sourcing;
    });
    return loading;
  }

  return {
    load,
    underWay: () => sourcing?.underWay() ?? 0,
    pauseAll: () => sourcing?.pauseAll() ?? { resume() {} },
    close: async () => (await loading)?.close(),
  };
}
