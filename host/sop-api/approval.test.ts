/*
 * Checks when a listing may leave the computer if another program, not the seller in the window,
 * drives the plan. Each test sets the seller's answer, sends an action over the program's route,
 * and then compares the questions asked with the requests that reached the sidecar. An agreement
 * counts for one request and for the listing as it was shown, so a refusal or a change in between
 * must leave nothing sent.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import { BY_ITSELF, openHandOver } from '../../workbench/preparation/plan-stage/test-hand-over.ts';
import type { ProductView } from '../../workbench/preparation/test-opened-product.ts';
import type { ListingConfirmation } from '../collaborators.ts';
import { sidecarRequests } from './test-service.ts';

/** A product whose whole plan can be adopted, and another program that works on it. */
async function openToPrograms(t: TestContext) {
  const product = await openHandOver(t);
  const { id, root, read, routeProgram } = product;
  return {
    ...product,
    /** The other program acts on the product as it is now. */
    async actAsProgram(action: string, body: Payload = {}): Promise<ProductView> {
      // The revisions are read anew for each action, so a step that raised them doesn't make the
      // next one stale. Fields in the body win over them.
      const { revision, preparation } = await read();
      const { revision: preparation_revision, operation_plan: plan } = preparation;
      const shown = { revision, preparation_revision, plan_revision: plan?.revision };
      return routeProgram('POST', `preparation-jobs/${id}/${action}`, { ...shown, ...body });
    },
    /** What has left the computer for the listing. */
    left: () =>
      ['builder.commit', 'builder.sop_commit', 'builder.authorize'].flatMap(type =>
        sidecarRequests(root, type).map(() => type),
      ),
  };
}

test('what another program adopts gets to the store only when the seller agrees, and is asked once', async t => {
  const product = await openToPrograms(t);
  const { root, read, actAsProgram, progress, questions, seller, left } = product;
  const answer = Promise.withResolvers<boolean>();
  seller.answer = () => answer.promise;
  const adopt = () => actAsProgram('plan_adopt', { execution_policy: BY_ITSELF });
  const requests = [adopt(), adopt()];
  // The rejections are awaited from here on, before the answer is given, so that neither request
  // fails unhandled.
  const refused = Promise.all(requests.map(request => assert.rejects(request, /你没有同意/)));
  // The answer is still held back when the first question appears, so the next check sees the
  // state while the seller decides.
  while (questions.length === 0) await read();
  assert.deepEqual(left(), []);
  answer.resolve(false);
  await refused;
  assert.deepEqual([questions.length, left(), await progress()], [1, [], [undefined, undefined]]);

  seller.answer = async () => true;
  await actAsProgram('plan_continue');
  assert.deepEqual(await progress(), ['committed', 'synced']);
  // The refused request left no agreement behind, hence a second question. That one covers both
  // the commit and the authorization. The list is grouped by type, so it doesn't prove which was
  // sent first.
  assert.deepEqual([questions.length, left()], [2, ['builder.sop_commit', 'builder.authorize']]);
  const { mode, form, assets } = questions[1] as ListingConfirmation;
  const [sent] = sidecarRequests(root, 'builder.sop_commit');
  // What is sent must be the form and images that the seller was shown.
  assert.deepEqual([mode, sent?.approved_form, sent?.approved_assets], ['plan_tasks', form, assets]);
});

test('a listing that changes while the seller decides stays here, and the seller can go on in the window', async t => {
  const product = await openToPrograms(t);
  const { builder_id, invoke, actAsProgram, seller, left, handOver, questions } = product;
  // The draft is saved from within the answer, so it changes after it was shown and before it is
  // read again. The agreement then fits another listing and is refused.
  seller.answer = async () => {
    const { id, revision, form } = await invoke('builder.get', { id: builder_id });
    await invoke('builder.save', { id, revision, form: { ...form, description: '新的描述' } });
    return true;
  };
  await assert.rejects(actAsProgram('plan_adopt', { execution_policy: BY_ITSELF }), /你确认时，商品有改动/);
  assert.deepEqual([left(), questions.length], [[], 1]);
  // In the window the seller acts in person, so the count of questions stays at one.
  assert.deepEqual([await handOver(), questions.length], [['committed', 'synced'], 1]);
});

test('another program asks also when the seller has adopted the plan, but not let it go on', async t => {
  const { adoptLater, actAsProgram, questions, seller, left, progress } = await openToPrograms(t);
  await adoptLater();
  seller.answer = async () => false;
  await assert.rejects(actAsProgram('plan_continue'), /你没有同意/);
  assert.deepEqual(left(), []);
  seller.answer = async () => true;
  await actAsProgram('plan_continue');
  // The first question was refused and the second agreed to: adopting the plan in the window
  // doesn't replace either.
  assert.deepEqual([await progress(), questions.length], [['committed', 'synced'], 2]);
});
