/*
 * Takes a product through the program's own commands, called from its page, until its plan is
 * generated and its form completed. The order matters: the template preview yields the token that
 * starts the product, and the product's id is needed for what follows. Generating and saving each
 * send revision numbers read just before.
 */
import type { Page } from 'puppeteer-core';
import { ARK } from '../../contract/service-addresses.ts';
import { writeTemplate } from '../../sidecar/product-template/write.ts';
import { testPhoto } from '../../workbench/preparation/files/test-photos.ts';
import { invokeFrom } from './sellers-program.ts';

/** Gives the seller an image channel and a product whose plan isn't adopted yet. Returns the product's id. */
export async function proposePlan(page: Page, facts: Record<string, string>): Promise<string> {
  const invoke = invokeFrom(page);
  await invoke('sop.image_profile_save', {
    id: 'own',
    name: '我的火山方舟',
    protocol: 'ark_seedream_5_flash',
    api_key: 'key',
    base_url: ARK.address,
    model: ARK.imagesModel,
  });
  // Each fact becomes a row with an empty third cell. The SKU row names `正面.png`, the same file
  // name as the photo attached below.
  const template = await writeTemplate({
    商品: Object.entries(facts).map(([name, value]) => [name, value, '']),
    SKU: [['640', 'ml', 1, '带盖', 29.9, 800, '', '', '', 'B-1', '正面.png', '']],
  });
  const data = template.toString('base64');
  const { token } = await invoke('sop.product_template_preview', { name: '保鲜盒.xlsx', data });
  const photo = { ...(await testPhoto('正面.png')), role: 'product_primary', ref_key: '1' } as const;
  const mode = { product_plan_mode: true, unified_image_system: true, image_content_version: 2 } as const;
  const { id } = await invoke('sop.plan_start', {
    ...mode,
    image_system_version: 2,
    image_plan_start: 'system_default',
    request_id: 'product-entry-1',
    name: '玻璃保鲜盒',
    template_token: token,
    materials: '',
    content: '突出密封',
    reference_strategy: 'optimized',
    attachments: [photo],
  });
  // Returns the form with the revisions the caller has seen; a missing revision counts as 0.
  const read = async () => {
    const { form, revision = 0, preparation } = await invoke('sop.get', { id });
    return { form, shown: { id, revision, preparation_revision: preparation?.revision ?? 0 } };
  };
  const { shown } = await read();
  await invoke('sop.preparation_plan_generate', { ...shown, ...mode, content: '突出密封', scope: 'full' });
  // Read again, so that the save carries the form and revisions as they stand after generation,
  // not those from before it.
  const planned = await read();
  const category = { category1: '厨房用品', category2: '厨房收纳', category3: '保鲜盒' };
  const attributes = [{ name: '材质', value: '玻璃' }];
  // Later entries win: the planned form keeps its other fields, while category, attributes and
  // specification names are replaced.
  const form = { ...planned.form, ...category, attributes, spec1: '规格', spec2: '数量' };
  await invoke('sop.preparation_save', { ...planned.shown, form });
  return id;
}
