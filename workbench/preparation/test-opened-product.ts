import { mkdtempSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import type { Payload } from '../../contract/commands/index.ts';
import type { ProductWithFiles } from '../../contract/products/listing-jobs.ts';
import type { PreparationRecord } from '../../contract/products/preparation.ts';
import { type Between, type Modules, openService } from '../../host/sop-api/test-service.ts';

/** A product as a client reads it. Tests also use its record as if it were the stored one. */
export type ProductView = ProductWithFiles & { preparation: PreparationRecord };

/** A new product in a service of its own, with the real local sidecar. */
export async function openProduct(t: TestContext, between?: Between, modules?: Modules) {
  const service = await openService(t, between, modules);
  const { route } = service;
  const product = { name: '折叠收纳箱', source: '手工录入', external_request_id: 'product-1' };
  const { id, builder_id = '' } = await route('POST', 'preparation-jobs', product);

  const read = () => route<ProductView>('GET', `preparation-jobs/${id}`);
  async function revisions() {
    const { revision, preparation } = await read();
    return { revision, preparation_revision: preparation.revision };
  }
  /** Acts on the product as it is now. */
  async function act<T = ProductView>(action: string, body: Payload = {}): Promise<T> {
    return route<T>('POST', `preparation-jobs/${id}/${action}`, { ...(await revisions()), ...body });
  }
  /** Adds files to the product, as if the seller had just chosen them. */
  async function attach(...files: string[]): Promise<ProductView> {
    return (await service.attach(id, await revisions(), files)) as ProductView;
  }
  /** The same with new files. Gets their contents by their names. */
  async function attachNew(contents: Record<string, string | Uint8Array>): Promise<ProductView> {
    const folder = mkdtempSync(join(service.root, 'chosen-'));
    const files = Object.entries(contents).map(([name, content]) => {
      writeFileSync(join(folder, name), content);
      return join(folder, name);
    });
    return attach(...files);
  }
  return { ...service, id, builder_id, read, act, attach, attachNew };
}

/** What a seller does with a product, who sees it as it is now. */
export function actionsOn(id: string, route: Awaited<ReturnType<typeof openService>>['route']) {
  const path = `preparation-jobs/${id}`;
  const read = () => route<ProductView>('GET', path);
  async function act<T = ProductView>(action: string, body: Payload = {}): Promise<T> {
    const { revision, preparation } = await read();
    const { revision: preparation_revision, operation_plan } = preparation;
    const shown = { revision, preparation_revision, plan_revision: operation_plan?.revision };
    return route('POST', `${path}/${action}`, { ...shown, ...body });
  }
  return { path, read, act };
}
