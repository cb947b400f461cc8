/*
 * Takes one product through a chain of edits and prints after each what differs from the plan
 * before. The steps share two things: `product`, whose facts, SKUs and title are changed in place,
 * and `draft`, the latest state of its plan. Each step starts from what the one before left, so
 * their order matters.
 */
import type { ImageDraft } from '../../contract/images/plan-draft.ts';
import { type ImageSlot, isWaiting } from '../../contract/images/planned-image.ts';
import type { PlannedProduct } from '../../images/plans/planned-product.ts';
import { saveAs, saveCurrent } from '../../images/plans/sop-image-plan-library/index.ts';
import { operate } from '../../images/plans/sop-image-workbench/index.ts';
import { planning } from '../../workbench/plan/current-skus.ts';
import { PRODUCTS } from './products.ts';
import { printChanges, printHeading, printSheet } from './sheet.ts';

/** Prints a plan after each step of its life. Only the images change that have to. */
export function printLife(): void {
  const product = PRODUCTS.tape();
  let draft = run(product, { operation: 'create', image_system_version: 2 });
  saveCurrent(product, draft);
  printSheet(draft, product);

  // `before` is taken first because `change` may assign `draft` itself. The comparison then still
  // covers the whole step.
  function step(name: string, change: () => ImageDraft): void {
    const before = draft;
    draft = change();
    printHeading(name);
    printChanges(before, draft, product);
  }
  // The patch carries the whole current draft, and the given fields replace theirs. The draft that
  // `saveCurrent` returns becomes the next state.
  const save = (patch: Partial<ImageDraft>) => {
    const saved = run(product, { operation: 'save', patch: { ...draft, ...patch } });
    return saveCurrent(product, saved).image_draft;
  };
  const read = () => run(product, { operation: 'get' });

  step('改一张图的文字', () => save({ images: withText(draft.images, '胶面透明') }));
  step('移除一张图', () => {
    // Takes the last detail image. If there is none, `removed` is undefined, and both lists keep
    // their content.
    const [removed] = draft.images.filter(({ kind }) => kind === 'detail').slice(-1);
    return save({
      images: draft.images.filter(slot => slot !== removed),
      deleted_images: [...draft.deleted_images, ...(removed ? [removed] : [])],
    });
  });
  step('商品事实变化：厚度由1毫米改为2毫米', () => {
    for (const fact of product.preparation.facts ?? [])
      if (fact.field === '尺寸') fact.value = '胶带宽3厘米，厚2毫米';
    return read();
  });
  step('增加一个SKU', () => {
    const [first] = product.form.skus ?? [];
    const longer = { value2: '20米×1卷', source_specification: '透明 20米×1卷' };
    if (first) product.form.skus?.push({ ...first, ...longer, id: 's4', code: 's4' });
    return read();
  });
  step('另存为新版本', () => {
    saveAs(product, draft, { plan_name: '春节版', operation_id: 'life-1' }, planning);
    return stored(product);
  });
  step('移除待补资料的图片，投入制作', () => {
    // SKU images stay in the plan even while they wait.
    const waits = (slot: ImageSlot) => slot.kind !== 'sku' && isWaiting(slot);
    // Assigned here already, since the plan must be stored without the waiting images before
    // `apply` runs on it.
    draft = save({
      images: draft.images.filter(slot => !waits(slot)),
      deleted_images: [...draft.deleted_images, ...draft.images.filter(waits)],
    });
    run(product, { operation: 'apply' });
    return saveCurrent(product, stored(product)).image_draft;
  });
  step('修改商品标题后，重新打开', () => {
    product.form.title = '透明双面胶带 整卷';
    return run(product, { operation: 'create' });
  });
  step('在新版本里继续', () => save({ images: withText(draft.images, '可按长度裁剪') }));
  printHeading('全部版本');
  for (const { plan_name, readonly } of product.preparation.image_plans ?? [])
    console.log(`${plan_name}：${readonly ? '已投入制作，不再改动' : '可以修改'}`);
}

/**
 * Stores the resulting plan on the product, where the next request finds it. Throws if the plan
 * has no image draft.
 */
function run(product: PlannedProduct, request: Parameters<typeof operate>[1]): ImageDraft {
  const { operation_plan } = operate(product, request, planning);
  product.preparation.operation_plan = operation_plan;
  return stored(product);
}

function stored({ preparation }: PlannedProduct): ImageDraft {
  const draft = preparation.operation_plan?.image_draft;
  if (!draft) throw new Error('The product has no image plan');
  return draft;
}

/** The third main image with another text. */
function withText(images: ImageSlot[], copy: string): ImageSlot[] {
  // Copies the slot that changes instead of writing to it: the earlier draft holds the same
  // objects and is still needed for the comparison.
  return images.map(slot => (slot.kind === 'main' && slot.order === 3 ? { ...slot, copy } : slot));
}
