/*
 * Kills the program or its sidecar at chosen moments of making a plan, and checks that the offer
 * still ends with one new plan, the right prices and the expected number of requests to the model.
 * Each case writes a rule for one request into the script, starts the run, waits until the log
 * shows that the rule was applied, and then goes on without rules. All cases share one folder and
 * the program that the last one left, so they compare counts with those taken at their own start.
 */
import assert from 'node:assert/strict';
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { ProductView } from '../../contract/products/listing-jobs.ts';
import { sidecarRequests } from '../../host/sop-api/test-service.ts';
import type { Rule } from '../../sidecar/protocol/script.ts';
import { testRoot, writeScript } from '../../sidecar/test-process.ts';
import { openWindowlessSeparately, type SeparateProgram } from '../../tests/setup/second-process.ts';
import { saveOffer, settled } from './test-records.ts';

const root = testRoot();
/** The buttons that the seller chooses next. */
let answers: number[] = [];
/**
 * Replaced whenever a case has killed it, so the helpers read it anew at each call.
 */
let program: SeparateProgram;

before(async () => {
  program = await open();
});
after(async () => {
  await program.kill();
  rmSync(root, { recursive: true, force: true, maxRetries: 5 });
});

/** What is killed while a plan is made, and when. */
interface Case {
  name: string;
  killed: 'program' | 'sidecar';
  /** The request at which that happens. */
  at: Partial<Rule> & Pick<Rule, 'type' | 'do'>;
  /** Without it, the plan comes by itself. */
  next?: 'click' | 'question';
  /** How often the model is asked in all. Once, when it isn't given. */
  asked?: number;
}

const recorded = (match: Rule['match']) => ({ type: 'sourcing1688.record_save', match });
const CREATED = { type: 'builder.create' };
/**
 * The first such save carries the prices, the second the texts of the model, hence `nth: 2` in one
 * case below.
 */
const LISTED = { type: 'builder.save', match: { 'form.category3': '收纳箱' } };
const ASKED = { type: 'builder.sop_plan' };

const CASES: Case[] = [
  {
    name: 'when the run begins',
    killed: 'program',
    at: { ...recorded({ 'payload.prepare_error_phase': 'lookup' }), do: 'hang' },
  },
  { name: 'while the product is created', killed: 'program', at: { ...CREATED, do: 'lose' } },
  { name: 'while the prices are written', killed: 'program', at: { ...LISTED, do: 'lose' } },
  {
    name: 'before the model is asked',
    killed: 'program',
    at: { ...recorded({ status: 'generating' }), do: 'hang' },
  },
  {
    name: 'while the model writes',
    killed: 'program',
    at: { ...ASKED, do: 'hang' },
    next: 'question',
    asked: 2,
  },
  {
    name: 'while the paid texts are written',
    killed: 'program',
    at: { ...LISTED, nth: 2, do: 'lose' },
    next: 'question',
  },
  {
    name: 'when the plan is there',
    killed: 'program',
    at: { ...recorded({ status: 'generated' }), do: 'hang' },
  },
  {
    name: 'when the seller has just decided',
    killed: 'sidecar',
    at: { ...recorded({ status: 'queued' }), do: 'exit_after' },
  },
  {
    name: 'when it has just noted a step',
    killed: 'sidecar',
    at: { ...recorded({ 'payload.prepare_error_phase': 'template_check' }), do: 'exit_after' },
  },
  {
    name: 'while the product is created',
    killed: 'sidecar',
    at: { ...CREATED, do: 'exit_after' },
    next: 'click',
  },
  {
    name: 'before the SKUs are in the product',
    killed: 'sidecar',
    at: { type: 'builder.get', do: 'exit' },
    next: 'click',
  },
  { name: 'before the prices are written', killed: 'sidecar', at: { ...LISTED, do: 'exit' }, next: 'click' },
  {
    name: 'with the answer of the model',
    killed: 'sidecar',
    at: { ...ASKED, do: 'exit_after' },
    next: 'question',
    asked: 2,
  },
  {
    name: 'when the plan is there',
    killed: 'sidecar',
    at: { ...recorded({ status: 'generated' }), do: 'exit' },
  },
];

for (const { name, killed, at, next, asked = 1 } of CASES) {
  test(`the ${killed} is killed ${name}: there is one plan, paid ${asked}×`, async () => {
    const { invoke } = program;
    // Each case has an offer of its own. An earlier plan of the same offer would bring up a
    // question.
    const id = await saveOffer(invoke, { id: `${Date.now()}` });
    const [plans, paid, held] = [await countPlans(), countPaid(), countHeld()];
    writeScript(root, { rules: [at] });
    // Not awaited here, as the request may hang until the program is killed. It may fail then,
    // which is no error of the test.
    const decided = invoke('sourcing1688.generate', { record_id: id }).catch(() => {});
    // The kill would miss its moment if it came before the run has reached the request of the
    // rule.
    while (countHeld() === held) await pause(20);
    // The rule has to be gone before the program opens again, or it could disturb the recovery,
    // too.
    writeScript(root, {});
    if (killed === 'program') {
      await program.kill();
      program = await open();
    } else await decided;

    // Only where the plan comes by itself after a restart. A price that is edited before the
    // recovery must survive it.
    const edited = killed === 'program' && !next ? await editPlan(id) : undefined;
    const retry = { record_id: id, queue_action: 'retry' } as const;
    // The page reads the list every few seconds. The first time, the sidecar may still be ending.
    while (!(await program.invoke('sourcing1688.records_list', {}).catch(() => null))) await pause(50);
    if (next) {
      assert.notEqual((await settled(program.invoke, id)).status, 'generated');
      if (next === 'question') {
        // The first answer declines, so the model isn't asked. The second one is left for the
        // retry below, which goes on with it.
        answers = [0, 1];
        const declined = await program.invoke('sourcing1688.generate', retry);
        assert.deepEqual([declined.needs_review, countPaid()], [true, paid + 1]);
      }
      await program.invoke('sourcing1688.generate', retry);
    }
    const { status, plan_id } = await settled(program.invoke, id);
    // Where the kill came while the paid texts were written, `asked` stays 1: the retry finishes
    // the plan without another request to the model.
    assert.deepEqual([status, countPaid(), await countPlans()], ['generated', paid + asked, plans + 1]);
    const { form } = await program.invoke('sop.get', { id: plan_id });
    // The plan has 11 and 30 from the offer, or 15.5 and 30 after an edit.
    assert.deepEqual(
      form?.skus?.map(({ price }) => price),
      [edited ?? 11, 30],
    );
  });
}

function open(): Promise<SeparateProgram> {
  // Once no answers are left, a question gets the first button.
  return openWindowlessSeparately(root, async () => answers.shift() ?? 0);
}

/** Changes a price in the plan of this record, if it is finished. Returns the price. */
async function editPlan(id: string): Promise<number | undefined> {
  const jobs = await program.invoke('sop.list', {});
  const job = jobs.find(({ external_request_id }) => external_request_id.endsWith(id));
  const plan = job && ((await program.invoke('sop.get', { id: job.id })) as ProductView);
  // Without a proposed title, the model's part is still missing and nothing is changed. The test
  // then expects the usual 11.
  if (!plan?.preparation.operation_plan?.proposed?.title) return undefined;
  const { revision, preparation, form } = plan;
  const skus = form.skus?.map((sku, index) => (index === 0 ? { ...sku, price: 15.5 } : sku));
  await program.invoke('sop.preparation_save', {
    id: plan.id,
    revision,
    preparation_revision: preparation.revision,
    form: { ...form, skus },
  });
  return 15.5;
}

async function countPlans(): Promise<number> {
  return (await program.invoke('sop.list', {})).length;
}

/** How often the model was asked. */
function countPaid(): number {
  return sidecarRequests(root, 'builder.sop_plan').length;
}

/** How many requests the sidecar's switches have held up. */
function countHeld(): number {
  const log = readFileSync(join(root, 'runtime/logs/sidecar-requests.jsonl'), 'utf8');
  // One more than the number of matches. That doesn't matter, as the result is only compared with
  // an earlier one.
  return log.split('"do":"').length;
}
