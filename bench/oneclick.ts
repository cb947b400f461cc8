import { fork } from 'node:child_process';
import { once } from 'node:events';
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { TestContext } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { OneclickSet } from '../contract/images/oneclick-set.ts';
import { addPayer, openSetsOf } from '../images/oneclick/test-sets.ts';
import { enter } from '../tests/setup/local-hosts.ts';
import { completeInputs } from '../workbench/preparation/oneclick/test-oneclick.ts';
import { openProduct } from '../workbench/preparation/test-opened-product.ts';
import { grainy } from './ai-image.ts';

const SERVICE = fileURLToPath(new URL('./strict-service.ts', import.meta.url));
/** In yuan. More than a set may cost: else it would stop before the last repairs. */
const BUDGET = 20;
/** The panel asks more seldom, but for as long as real models need. */
const BETWEEN_POLLS_MS = 500;

let measured: Promise<{ size: number; stall: number }> | undefined;

/** The size of a set whose images were all made and repaired twice, in megabytes. */
export async function oneclickSetFigure(): Promise<number> {
  measured ??= measure();
  return (await measured).size;
}

/** The longest time for which making it holds up everything else while the seller looks at it, in milliseconds. */
export async function oneclickStallFigure(): Promise<number> {
  measured ??= measure();
  return (await measured).stall;
}

async function measure(): Promise<{ size: number; stall: number }> {
  const ends: (() => unknown)[] = [];
  const context = { after: end => void ends.push(end as () => unknown) } as Pick<TestContext, 'after'>;
  const service = fork(SERVICE);
  const [environment] = await once(service, 'message');
  const leave = enter(environment);
  try {
    const oneclick = (root: string) => openSetsOf(root, { budgetLimits: { set: BUDGET, total: BUDGET } });
    const product = await openProduct(context as TestContext, undefined, root => ({
      oneclick: oneclick(root),
    }));
    const { root, id, attachNew, act } = product;
    await addPayer(root);
    await attachNew({ '主图.jpg': await grainy(4000, 3000, 40).jpeg({ quality: 90 }).toBuffer() });
    await completeInputs(product);
    const send = async (action: string, content: object = {}) => {
      const answer = await act<{ set: OneclickSet }>(`oneclick_${action}`, { job_id: id, ...content });
      // The window gets it as a text.
      JSON.stringify(answer);
      return answer.set;
    };
    const delay = monitorEventLoopDelay({ resolution: 1 });
    delay.enable();
    await send('prepare');
    let set = await send('run', { confirm_copy: false });
    while (set.working) {
      await pause(BETWEEN_POLLS_MS);
      set = await send('status');
    }
    delay.disable();
    if (!set.slots.every(({ versions }) => versions?.length === 3))
      throw new Error(`The set has ended too early: ${set.error}`);
    const file = join(root, 'runtime/image-oneclick/sets', `${set.set_id}.json`);
    return { size: statSync(file).size / 1024 / 1024, stall: delay.max / 1e6 };
  } finally {
    leave();
    service.kill();
    for (const end of ends) await end();
  }
}
