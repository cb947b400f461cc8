import {
  isNewProductPage,
  type QualificationControl,
  type StoreObservation,
  type StoreObservationRequest,
} from '../../contract/listings/store-observation.ts';
import { requiredText } from '../../contract/payload.ts';
import { MARKETPLACE } from '../../contract/service-addresses.ts';
import { storeName } from '../../contract/stores.ts';
import { canonicalDigest } from '../../platform/digest.ts';
import { now, unixSeconds } from '../clock.ts';
import { refuse } from '../refusal.ts';
import type { Sidecar } from '../sidecar.ts';
import { findStore, type Store } from '../stores.ts';
import { platformPath, SPEC_TYPES } from './category-rules.ts';

/** The column of the store table that says "有" or "缺" when the marketplace demands a certificate of the store. */
const CERTIFICATE = '资质';

/** Looks at the store's page for new products. */
export function observeStore(request: StoreObservationRequest, sidecar: Sidecar): StoreObservation {
  const { categories: category, editor_url: page_url = MARKETPLACE.newProductPage } = request;
  if (!isNewProductPage(page_url)) throw refuse('请填写店铺后台“发布新商品”页面的地址', 'wrong_page');
  const store = findStore(sidecar.records, requiredText(request, 'store_id'));
  // Refuses a category that the page doesn't offer.
  platformPath(category, sidecar.categories);
  const controls = certificateControls(store);
  const seen = { complete: true, store_id: store.record_id, category, page_url };
  return {
    ...seen,
    platform: true,
    store_name: storeName(store),
    specs: SPEC_TYPES,
    captured_at: unixSeconds(now(sidecar)),
    warnings: [],
    qualification: {
      ...seen,
      source: 'store_browser',
      rule_hash: canonicalDigest({ category, controls }),
      controls,
    },
  };
}

function certificateControls({ fields }: Store): QualificationControl[] {
  const certificate = fields[CERTIFICATE];
  const required = certificate === '有' || certificate === '缺';
  return [
    {
      control_id: 'service.qualification_id_list',
      label: '店铺资质',
      visible: true,
      required: false,
      satisfied: true,
      required_basis: '页面没有标为必填',
    },
    {
      control_id: 'goods.qualification_images',
      label: '商品资质图片',
      visible: true,
      required,
      satisfied: certificate !== '缺',
      required_basis: required ? '页面标为必填' : '页面没有标为必填',
    },
  ];
}
