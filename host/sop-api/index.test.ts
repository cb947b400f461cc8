/*
 * Sends requests to the listing service through `route`, with a sidecar whose failures are
 * scripted, and checks that a listing is published at most once and that nothing the seller did is
 * lost. Each test opens a service of its own. `checked` and `imported` bring a job to the stage
 * they are named after. Publication goes on after `execute` has answered, so tests wait with
 * `settled` before they look at its outcome. `script` replaces the rules for the sidecar, `sent`
 * counts the commands of a type so far, and `seller.answer` decides the questions that the service
 * asks.
 */
import assert from 'node:assert/strict';
import { appendFileSync, cpSync, existsSync, globSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { setTimeout as pause } from 'node:timers/promises';
import type { CommandType } from '../../contract/commands/index.ts';
import type { DraftSku } from '../../contract/listings/drafts.ts';
import type { CheckAnswer } from '../../contract/products/listing-jobs.ts';
import { whenFree } from '../../platform/files.ts';
import type { Rule } from '../../sidecar/protocol/script.ts';
import { fromTemplate, prepareProduct } from '../../workbench/preparation/test-bound-product.ts';
import type { Filling } from '../collaborators.ts';
import { deliver, openService, startService } from './test-service.ts';

test('a folder of images becomes one listing that is published once', async t => {
  const { route, invoke, sent, checked, settled, questions } = await openService(t);
  const job = await checked('order-1');
  assert.equal(job.state, 'checked');

  const execution = await route('POST', `listing-jobs/${job.id}/execute`, { revision: job.revision });
  // The answer comes while the publication is still running, so it carries no result yet.
  assert.equal(execution.state, 'executing');
  const done = await settled(job.id);
  assert.equal(done.state, 'finished', done.error ?? '');
  assert.equal(done.result?.results[0]?.status, '已发布');
  assert.equal(questions.length, 1);

  // The repeated request carries the old revision on purpose: a client that missed the first
  // answer knows no other. It gets the existing record, and a repeated creation gets the existing
  // job, so the counts below stay at one.
  const again = await route('POST', `listing-jobs/${job.id}/execute`, { revision: job.revision });
  assert.equal(again.record_id, done.record_id);
  const same = await route('POST', 'listing-jobs', { external_request_id: 'order-1', schema_version: 1 });
  assert.equal(same.id, job.id);
  for (const type of ['builder.create', 'builder.sop_commit', 'tasks.run']) assert.equal(sent(type), 1, type);
  const [task] = await invoke('tasks.list', { publish_date: '2099-12-31' });
  assert.match(task?.product_id ?? '', /^\d{8,}$/);
});

test('nothing is sent twice, whenever the sidecar ends', async t => {
  // The number is how many records the draft has after the failure. It is 0 only where the sidecar
  // ends before the commit; a commit that was cut off in the middle has already left one, which is
  // why the job may not simply try again.
  const exits: [when: string, rule: Partial<Rule> & { type: CommandType }, records: number][] = [
    ['before the commit', { type: 'builder.sop_commit', do: 'exit' }, 0],
    ['in the middle of the commit', { type: 'builder.sop_commit', do: 'half' }, 1],
    ['after the commit', { type: 'builder.sop_commit', do: 'exit_after' }, 1],
    ['before the authorisation', { type: 'builder.authorize', do: 'exit' }, 1],
    ['before the run', { type: 'tasks.run', do: 'exit' }, 1],
    ['after the run', { type: 'tasks.run', do: 'exit_after' }, 1],
  ];
  const { route, invoke, sent, checked, settled, script, restart } = await openService(t);
  for (const [when, rule, records] of exits) {
    const { id, revision, builder_id = '' } = await checked(when.replaceAll(' ', '-'));
    // The count goes on through the whole loop and three cases share `builder.sop_commit`, so only
    // its growth within a case tells something.
    const before = sent(rule.type);
    // The case is spread last, so its own `do` wins over the default.
    script({ rules: [{ do: 'exit', ...rule }] });
    await route('POST', `listing-jobs/${id}/execute`, { revision });
    const left = await settled(id);
    assert.equal(left.state, 'needs_reconcile', when);
    assert.ok(left.error, when);

    // From here on the sidecar would carry out whatever it is asked. If nothing more is sent, that
    // is due to the state of the job and not to the script.
    script({});
    // Holds what all four actions ask for: the delivery, the present revision and the
    // confirmation. None of them can then be turned down just because a field is missing or old.
    const again = { ...deliver(left), revision: left.revision, confirmed: true };
    // The first round goes on with the running service, the second one after a restart, so the
    // state has to be stored and not just remembered.
    for (const prepare of [() => {}, restart]) {
      await prepare();
      for (const action of ['materials', 'check', 'execute', 'prepare-bind']) {
        const method = action === 'materials' ? 'PUT' : 'POST';
        // Whether an action is refused or answered doesn't matter here. What counts is the state
        // after it and the number of commands sent.
        await route(method, `listing-jobs/${id}/${action}`, again).catch(() => {});
        assert.equal((await settled(id)).state, 'needs_reconcile', `${when}, then ${action}`);
      }
    }
    assert.equal(sent(rule.type), before + 1, when);
    const { steps } = await invoke('builder.get', { id: builder_id });
    assert.equal(steps?.product ? 1 : 0, records, when);
  }
});

test('the record for an identity binding is created once, and its job can never be published', async t => {
  const { route, invoke, sent, checked, script, seller, restart } = await openService(t);
  const { id, revision } = await checked('bind');
  const bind = () => route('POST', `listing-jobs/${id}/prepare-bind`, { revision, confirmed: true });
  // A refusal by the seller must leave the job as it was: the same request with the same revision
  // succeeds right after it.
  seller.answer = async () => false;
  await assert.rejects(bind(), /用户未确认身份绑定准备/);
  seller.answer = async () => true;
  const bound = await bind();
  assert.equal(bound.state, 'bind_ready');
  // Binding again answers with the record that exists, which the count of three at the end of this
  // test confirms.
  assert.equal((await bind()).record_id, bound.record_id);
  await assert.rejects(route('POST', `listing-jobs/${id}/execute`, { revision }), /禁止重复提交/);

  const lost = await checked('bind-lost');
  // The service sees nothing but a timeout, from which it can't tell whether the record was
  // created. The second request must therefore be refused with a message of its own instead of
  // being sent.
  script({ rules: [{ type: 'builder.sop_prepare_commit', do: 'fail_after', message: '连接超时' }] });
  const path = `listing-jobs/${lost.id}/prepare-bind`;
  const body = { revision: lost.revision, confirmed: true };
  await assert.rejects(route('POST', path, body), /连接超时/);
  await assert.rejects(route('POST', path, body), /禁止重试/);

  // The program ends before the answer comes.
  const cut = await checked('bind-cut');
  script({ rules: [{ type: 'builder.sop_prepare_commit', do: 'lose' }] });
  const request = [
    'POST',
    `listing-jobs/${cut.id}/prepare-bind`,
    { ...body, revision: cut.revision },
  ] as const;
  // Not awaited, since the answer is lost and the service is restarted before this request has an
  // outcome. The empty `catch` keeps a late rejection from failing the test run as unhandled.
  route(...request).catch(() => {});
  // `bind` and `bind-lost` have sent one command each, so the third is the one of `bind-cut`. A
  // restart before it was sent would test a request that never left the service.
  while (sent('builder.sop_prepare_commit') < 3) await invoke('system.ping');
  await restart();
  await assert.rejects(route(...request), /禁止重试/);
  assert.equal(sent('builder.sop_prepare_commit'), 3);
});

test('a product that could lend its rounds nothing gets no record, because nobody could mend it then', async t => {
  const opened = await openService(t);
  const { service, route, sent, questions } = opened;
  const { id, revision } = await prepareProduct(opened, fromTemplate);
  const { preparation } = service.get(id);
  const operation_plan = { ...preparation?.operation_plan, adopted_at: undefined };
  // Changes the stored job directly, in its turn, to take the time of adoption out of a plan that
  // is otherwise complete.
  await service.inTurn(id, save => save({ preparation: { ...preparation, operation_plan } }));
  const binding = route('POST', `listing-jobs/${id}/prepare-bind`, { revision, confirmed: true });
  await assert.rejects(binding, /缺少版本或采用时间/);
  // The seller isn't asked either, so the plan is looked at before the question and not just
  // before the command.
  assert.deepEqual([questions, sent('builder.sop_prepare_commit')], [[], 0]);
});

test('while the seller is asked about one product, work on others continues', async t => {
  const { checked, imported, route, seller } = await openService(t);
  const { id, revision } = await checked('slow');
  // `asked` tells the test that the question has been put, and `answered` keeps it open.
  // Everything between the two happens while the seller is still thinking.
  const asked = Promise.withResolvers<void>();
  const answered = Promise.withResolvers<boolean>();
  seller.answer = () => {
    asked.resolve();
    return answered.promise;
  };
  const execution = route('POST', `listing-jobs/${id}/execute`, { revision });
  await asked.promise;
  assert.equal((await imported('quick')).state, 'editing');
  // Even the job in question can be read meanwhile. It is still `checked`, because nothing starts
  // before the answer.
  assert.equal((await route('GET', `listing-jobs/${id}`)).state, 'checked');
  answered.resolve(false);
  await assert.rejects(execution, /用户未确认执行/);
});

test('only a listing that was checked and shown is published', async t => {
  const { route, invoke, checked, seller, sent } = await openService(t);
  const { id, revision = 0, builder_id = '', form = {}, materials_directory = '' } = await checked('changed');
  const execute = () => route('POST', `listing-jobs/${id}/execute`, { revision });
  // The picture changes after the question was put and before it is answered. A comparison made
  // only before the question would miss this, so the files have to be compared again after the
  // seller agrees.
  seller.answer = async () => {
    writeFileSync(join(materials_directory, '主图/2.png'), 'another picture');
    return true;
  };
  await assert.rejects(execute(), /资料文件夹里的文件有变化/);
  seller.answer = async () => {
    await invoke('builder.save', { id: builder_id, revision, form: { ...form, title: '另一个标题' } });
    return true;
  };
  // Puts the delivered images back. Otherwise the next refusal could still come from the changed
  // picture and would prove nothing about the draft.
  deliver({ materials_directory });
  await assert.rejects(execute(), /在检查后发生变化/);
  // This time the draft differs from the start, so the refusal doesn't depend on a change during
  // the question.
  await assert.rejects(execute(), /在检查后发生变化/);
  assert.equal(sent('builder.sop_commit'), 0);
});

test('a draft that changes during its check is checked again', async t => {
  const { route, invoke, imported, script } = await openService(t);
  const { id, revision = 0, builder_id = '', form } = await imported('busy');
  script({ rules: [{ type: 'builder.check', do: 'late', delay_ms: 300 }] });
  const checking = route<CheckAnswer>('POST', `listing-jobs/${id}/check`, { revision });
  // The check takes 300 ms, so a save after 100 ms falls into it: the sidecar answers for a draft
  // that has changed by then.
  await pause(100);
  const skus = form?.skus?.map(sku => ({ ...sku, price: 0.39 }));
  await invoke('builder.save', { id: builder_id, revision, form: { ...form, skus } });
  const { warnings, revision: checked } = await checking;
  assert.match(warnings.join(), /0\.39/);
  // The one save raised the revision by one. The answer names the revision that was really
  // checked, not the one requested, so that a client can execute what the warnings are about.
  assert.equal(checked, revision + 1);
});

test('a draft that changes again and again is not checked for ever', async t => {
  let changes = 0;
  // Saves a new title after each check and before its answer is passed on, so every answer is
  // already outdated when the service gets it.
  const { route, imported, sent } = await openService(t, invoke => async (type, payload) => {
    const answer = await invoke(type, payload as never);
    if (type !== 'builder.check') return answer;
    const { id, revision, form } = await invoke('builder.get', { id: String(payload.id) });
    changes += 1;
    await invoke('builder.save', { id, revision, form: { ...form, title: `${form.title}${changes}` } });
    return answer;
  });
  const { id, revision } = await imported('restless');
  await assert.rejects(route('POST', `listing-jobs/${id}/check`, { revision }), /一直有改动.*再检查/);
  // Leaves the exact number of attempts open; it matters only that they end.
  assert.ok(sent('builder.check') <= 10);
});

test('a sidecar may increase revisions at any time and store images in another form', async t => {
  const { route, checked, settled } = await openService(t, invoke => {
    // Saves the form as it is. The revision rises while the content stays the same, so a service
    // that compared revisions alone would take this for a change by the seller.
    const change = async (id: string) => {
      const { revision, form } = await invoke('builder.get', { id });
      return invoke('builder.save', { id, revision, form });
    };
    return async (type, payload) => {
      if (type === 'builder.check') {
        const answer = await invoke(type, payload as never);
        await change(String(payload.id));
        return answer;
      }
      if (type !== 'builder.import_folder') return invoke(type, payload as never);
      const encoded = `${payload.folder}-encoded`;
      cpSync(String(payload.folder), encoded, { recursive: true });
      // Adding bytes changes the hash of each image but neither its name nor its folder. The
      // import passes because it compares the draft's images with the materials by kind and name.
      for (const image of globSync(`${encoded}/*/*`)) appendFileSync(image, 'encoded');
      await invoke(type, { id: String(payload.id), folder: encoded });
      // Answers with the later save, so the revision that the service gets is already higher than
      // the one the import itself produced.
      return change(String(payload.id));
    };
  });
  const { id, revision, state } = await checked('other');
  assert.equal(state, 'checked');
  await route('POST', `listing-jobs/${id}/execute`, { revision });
  assert.equal((await settled(id)).state, 'finished');
});

test('a listing that another page has published is refused, and a run that did not start is no success', async t => {
  const { route, invoke, checked, settled, script, sent } = await openService(t);
  const elsewhere = await checked('elsewhere');
  // Commits the draft past its job, which therefore knows of no record. Both actions have to
  // notice it from the draft.
  await invoke('builder.commit', { id: elsewhere.builder_id ?? '' });
  for (const action of ['execute', 'prepare-bind']) {
    const body = { revision: elsewhere.revision, confirmed: true };
    await assert.rejects(route('POST', `listing-jobs/${elsewhere.id}/${action}`, body), /已从其他页面提交/);
  }
  assert.equal(sent('builder.sop_commit') + sent('builder.sop_prepare_commit'), 0);

  const { id, revision } = await checked('cancelled');
  // The run answers without an error, yet it asks for a confirmation and so hasn't started. Taking
  // the missing error for success would show the listing as finished.
  script({ rules: [{ type: 'tasks.run', do: 'merge', result: { confirmation_required: true } }] });
  await route('POST', `listing-jobs/${id}/execute`, { revision });
  assert.equal((await settled(id)).state, 'needs_reconcile');
});

test('a draft is not published from its page while its job does that, or when it has lost its record', async t => {
  let publishByHand = async () => {};
  const { service, route, publish, checked, settled, sent } = await openService(t, invoke => {
    return async (type, payload) => {
      // Puts the attempts by hand at the moment when the job's own command is about to go out.
      // They run once before the commit and once before the authorisation, and have to be refused
      // both times.
      if (type === 'builder.sop_commit' || type === 'builder.authorize') await publishByHand();
      return invoke(type, payload as never);
    };
  });
  const { id, revision, builder_id = '' } = await checked('order-1');
  publishByHand = async () => {
    for (const step of ['builder.commit', 'builder.authorize'] as const)
      await assert.rejects(publish(step, builder_id), /商品正在处理中/);
  };
  await route('POST', `listing-jobs/${id}/execute`, { revision });
  assert.equal((await settled(id)).state, 'finished');
  assert.equal(sent('builder.authorize'), 1);

  // As after the drafts were restored from a backup.
  const restored = await checked('order-2');
  // The job now names a record of which its draft knows nothing. Publishing the draft could create
  // a second one.
  await service.inTurn(restored.id, save => save({ record_id: 'rec1' }));
  await assert.rejects(publish('builder.commit', restored.builder_id ?? ''), /可能是恢复了旧备份/);
  assert.equal(sent('builder.commit'), 0);
});

test('when the result of a publication cannot be stored, the job waits for a person', async t => {
  const { root, route, checked, settled, script } = await openService(t);
  const { id, revision } = await checked('full-disk');
  // The commit answers after about 300 ms. A file takes the place of the store's folder from about
  // 100 ms to 500 ms, so the service can't write the result when it arrives. Once the folder is
  // back, the job must not look as if it were still running or could be executed again.
  script({ rules: [{ type: 'builder.sop_commit', do: 'late', delay_ms: 300 }] });
  await route('POST', `listing-jobs/${id}/execute`, { revision });
  await pause(100);
  const store = join(root, 'runtime/sop-api');
  renameSync(store, `${store}-away`);
  writeFileSync(store, 'in the way');
  await pause(400);
  rmSync(store);
  renameSync(`${store}-away`, store);
  assert.equal((await settled(id)).state, 'needs_reconcile');
});

test('an import does not overwrite what the seller types meanwhile', async t => {
  const { route, invoke, script, sent } = await openService(t);
  // The seller types while the draft is read, just before its images are imported, and just after that.
  for (const [slow, nth, changes] of [
    ['builder.get', 1, 0],
    ['builder.get', 2, 0],
    ['builder.import_folder', 1, 1],
  ] as const) {
    const request = { external_request_id: `${slow}-${nth}`, schema_version: 1 };
    const job = await route('POST', 'listing-jobs', request);
    const { id, builder_id = '', revision = 0, form } = job;
    const delivery = deliver(job);
    script({ rules: [{ type: slow, nth, do: 'late', delay_ms: 600 }] });
    const before = sent(slow);
    const importing = route('PUT', `listing-jobs/${id}/materials`, delivery);
    // The import may fail while the test is still waiting for the sidecar or saving. This handler
    // keeps that from counting as unhandled; the assertion below still sees the failure, as it
    // waits for the original promise.
    importing.catch(() => {});
    // The sidecar has carried out the request, but its answer comes later. Each ping makes it write its log.
    do await invoke('system.ping');
    while (sent(slow) < before + nth);
    // `changes` is how far the import itself has raised the revision by now: 0 while the draft is
    // being read, 1 after the images were imported. Without it, the save in the third case would
    // be refused as outdated. A save during the second read is in neither answer, so it has to be
    // caught by a later step of the import.
    await invoke('builder.save', {
      id: builder_id,
      revision: revision + changes,
      form: { ...form, title: '卖家的标题' },
    });
    await assert.rejects(importing, /冲突|已变化/);
    assert.equal((await invoke('builder.get', { id: builder_id })).form.title, '卖家的标题');
  }
});

test('a manifest whose import failed can be imported again, but not one that was published', async t => {
  const { service, invoke, checked, settled, route, questions, seller } = await openService(t);
  let broken = true;
  const filling: Filling = {
    collect: async materials => void deliver({ materials_directory: materials }),
    async fill({ materials_directory: folder = '' }, { id }) {
      // A plain error, not an `Unanswered`, so the job goes to `needs_reconcile` and not back to
      // `editing`.
      if (broken) throw new Error('助手服务退出');
      await invoke('builder.import_folder', { id, folder });
    },
  };
  const full = async () => {
    throw new Error('磁盘空间不足');
  };
  // A failure while collecting puts the job back to `editing` before anything was filled. The next
  // call therefore goes on with the same job and asks nothing.
  await assert.rejects(service.prepare('manifest', { ...filling, collect: full }), /磁盘空间不足/);
  await assert.rejects(service.prepare('manifest', filling), /服务退出/);
  broken = false;
  seller.answer = async () => false;
  // The failed fill has stopped the job, but its draft has a page of its own, so the seller is
  // asked first. Without consent no new job is created.
  await assert.rejects(service.prepare('manifest', filling), /没有再次导入/);
  seller.answer = async () => true;
  const job = await service.prepare('manifest', filling);
  // The job is filled already, so only its folder is brought back. The same id and revision show
  // that the draft wasn't touched.
  rmSync(job.materials_directory ?? '', { recursive: true });
  const restored = await service.prepare('manifest', filling);
  assert.deepEqual([restored.id, restored.revision], [job.id, job.revision]);
  assert.ok(existsSync(join(job.materials_directory ?? '', '主图/1.png')));
  // Another file now has the name of an imported one. It isn't overwritten; the job is returned
  // with the reason in `error` instead of the call failing.
  writeFileSync(join(job.materials_directory ?? '', '主图/1.png'), 'another picture');
  const changed = await service.prepare('manifest', filling);
  assert.equal(changed.id, job.id);
  assert.match(changed.error ?? '', /已有其他文件/);
  // A job without its draft can't go on, even if it never failed, so after another question the
  // source gets a new job.
  await invoke('builder.delete', { id: job.builder_id ?? '' });
  assert.notEqual((await service.prepare('manifest', filling)).id, job.id);
  // The refused import, the agreed one and the one after the deletion. Restoring the folder asks
  // nothing.
  assert.equal(questions.length, 3);

  const { id, revision, builder_id = '' } = await checked('sold');
  await route('POST', `listing-jobs/${id}/execute`, { revision });
  await settled(id);
  await invoke('builder.delete', { id: builder_id });
  assert.partialDeepStrictEqual(await route('GET', `listing-jobs/${id}`), {
    state: 'finished',
    missing_builder_record: true,
  });
  // The source equals the request id of the sold listing, so both lead to the same job. Its draft
  // is gone too, but a job that may have a record is never replaced by a new one.
  await assert.rejects(service.prepare('sold', filling), /不能再次导入/);
});

test('a duplicate code stops a listing before its record is created', async t => {
  const { route, invoke, imported } = await openService(t);
  const { id, revision = 0, builder_id = '', form } = await imported('twice');
  const [sku] = form?.skus ?? [];
  // The SKUs differ in `id` and `value2`, which leaves the shared code as what is wrong with them.
  const skus = ['s1', 's2'].map(id => ({ ...sku, id, value2: id, code: 'A' })) as DraftSku[];
  const saved = await invoke('builder.save', { id: builder_id, revision, form: { ...form, skus } });
  // The request itself succeeds. What was found is stored in `error`, and the job stays in
  // `editing`.
  await route('POST', `listing-jobs/${id}/check`, { revision: saved.revision });
  const { state, error } = await route('GET', `listing-jobs/${id}`);
  assert.equal(state, 'editing');
  assert.match(error ?? '', /重复用于/);
});

test('the jobs continue after the project folder was moved', async t => {
  const { root, imported, end } = await openService(t);
  const { id, revision } = await imported('moved');
  await end();
  const place = `${root}-moved`;
  // Windows frees a folder only a moment after the last process there has ended.
  await whenFree(root, async () => renameSync(root, place));
  const { route, ...moved } = await startService(place);
  t.after(async () => {
    await moved.end();
    rmSync(place, { recursive: true, force: true, maxRetries: 5 });
  });
  // The revision from before the move is still accepted, and the check finds the images at the new
  // place.
  await route('POST', `listing-jobs/${id}/check`, { revision });
  assert.equal((await route('GET', `listing-jobs/${id}`)).state, 'checked');
});

test('a delivery with wrong data changes nothing', async t => {
  const { route, sent } = await openService(t);
  const job = await route('POST', 'listing-jobs', { external_request_id: 'bad', schema_version: 1 });
  const good = deliver(job);
  const other = { ...good.form.skus?.[0], id: 's2' };
  // Each body spoils one thing in a good delivery, and the message shows which rule refused it. In
  // the last case the repeated id is reported first, because the ids are compared before an image
  // is looked up for them.
  const cases: [body: object, message: RegExp][] = [
    [{ ...good, revision: 99 }, /版本或阶段已变化/],
    [{ revision: good.revision, form: good.form }, /缺少form、assets或sku_images/],
    [{ ...good, assets: good.assets.slice(1) }, /不一致/],
    [{ ...good, assets: good.assets.map(asset => ({ ...asset, sha256: '0' })) }, /不一致/],
    [{ ...good, sku_images: { s1: '主图/1.png' } }, /已交付SKU图片/],
    [{ ...good, sku_images: {} }, /已交付SKU图片/],
    [{ ...good, form: { ...good.form, store_ids: 'recstore01' } }, /form\.store_ids/],
    [{ ...good, form: { ...good.form, skus: [{ ...other, value2: 2 }] } }, /form\.skus/],
    [{ ...good, form: { ...good.form, qualifications: '质检报告' } }, /form\.qualifications/],
    [{ ...good, form: { ...good.form, skus: [other, other] } }, /不重复/],
  ];
  for (const [body, message] of cases) {
    await assert.rejects(route('PUT', `listing-jobs/${job.id}/materials`, body), message);
  }
  assert.equal(sent('builder.import_folder'), 0);
  // The good delivery still carries the first revision, so its success shows that none of the
  // refused ones has changed the draft.
  assert.equal((await route('PUT', `listing-jobs/${job.id}/materials`, good)).state, 'editing');
});

test('a job keeps its state in the list when it cannot be read or its draft was deleted', async t => {
  const { service, route, invoke, script, checked, settled } = await openService(t);
  const [published, deleted, other] = [
    await checked('sold'),
    await checked('deleted'),
    await checked('other'),
  ];
  await route('POST', `listing-jobs/${published.id}/execute`, { revision: published.revision });
  await settled(published.id);
  await invoke('builder.delete', { id: deleted.builder_id ?? '' });
  const list = async () => {
    const rows = await service.list();
    return rows.map(row => [
      row.id,
      row.state,
      row.record_read_error,
      row.missing_builder_record,
      row.form?.title,
    ]);
  };
  const { title } = other.form ?? {};
  // The state comes from the job and outlives the draft. The title comes from the draft and is
  // missing with it.
  const gone = [deleted.id, 'checked', undefined, true, undefined];
  const last = [other.id, 'checked', undefined, undefined, title];
  assert.deepEqual(await list(), [[published.id, 'finished', undefined, undefined, title], gone, last]);

  // Affects just the published job, as the other two have no task to ask about. An unreadable job
  // keeps its place and state and gets a flag; the list as a whole doesn't fail.
  script({ rules: [{ type: 'tasks.status', do: 'error', message: '连接超时' }] });
  assert.deepEqual(await list(), [[published.id, 'finished', true, undefined, undefined], gone, last]);
});

test('a product that cannot be read for a moment is listed with all that is stored of it', async t => {
  const { service, route, script } = await openService(t);
  const product = { name: '收纳箱', source: '手工录入', external_request_id: 'product-1' };
  const { id } = await route('POST', 'preparation-jobs', product);
  const { preparation } = service.get(id);
  // So many attachments make it plain if the list shortens or drops what is stored when the draft
  // can't be read.
  const attachments = Array.from({ length: 1000 }, (_, index) => {
    return { id: `file-${index}`, name: `${index}.png`, sha256: `${index}`.padStart(64, '0') };
  });
  await service.inTurn(id, save => save({ preparation: { ...preparation, attachments } }));
  script({ rules: [{ type: 'builder.get', do: 'error', message: '连接超时' }] });
  const [row] = await service.list();
  assert.equal(row?.record_read_error, true);
  assert.equal(row.preparation?.attachments?.length, attachments.length);
});

test('unknown and wrong requests are refused with the right status', async t => {
  const { route, imported } = await openService(t);
  const { id } = await imported('known');
  const named = { external_request_id: 'a', schema_version: 1 };
  // An id in capitals, one that is too short and one that belongs to no job are all answered with
  // 404. A known path with the wrong method gets 405, and a body that breaks the rules 400, be it
  // by an extra field or by a name of 121 characters.
  const cases: [method: string, path: string, body: object, status: number][] = [
    ['GET', 'nothing', {}, 404],
    ['GET', `listing-jobs/${id.toUpperCase()}`, {}, 404],
    ['GET', `listing-jobs/${id.slice(1)}`, {}, 404],
    ['GET', `listing-jobs/${'0'.repeat(64)}`, {}, 404],
    ['DELETE', `listing-jobs/${id}`, {}, 405],
    ['POST', 'listing-jobs', { ...named, schema_version: 2 }, 400],
    ['POST', 'listing-jobs', { ...named, more: 1 }, 400],
    ['POST', 'listing-jobs', { ...named, external_request_id: 'a'.repeat(121) }, 400],
    ['POST', 'listing-jobs', { ...named, external_request_id: '../a' }, 400],
  ];
  for (const [method, path, body, status] of cases) {
    await assert.rejects(route(method, path, body), { status }, `${method} ${path}`);
  }
});
