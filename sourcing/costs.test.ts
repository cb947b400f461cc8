import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { OfferExtract, OfferSku } from '../contract/sourcing/offers.ts';
import { costFor } from './costs.ts';
import { sampleOffer, sampleSku } from './test-offers.ts';

test('a SKU costs what the page says of it, never what it says of others', () => {
  const tiers = [
    { min: 50, price: 6.2, label: '≥50件' },
    { min: 2, price: 6.8, label: '2-49件' },
  ];
  const own = { price: 8.9, tiers: [{ min: 2, price: 8.9 }] };
  const other = sampleSku(['白'], own);
  const cases: [
    cost: number | null,
    source: RegExp,
    Partial<OfferSku>,
    Partial<OfferExtract>,
    others: OfferSku[],
  ][] = [
    [null, /^全局一件代发报价，未确认逐 SKU 成本$/, {}, { dropship_price: 5, tiers }, [other]],
    [5, /代发.*¥5\.00$/, own, { dropship_price: 5, tiers }, []],
    [7.5, /代发.*¥7\.50$/, { ...own, dropship_price: 7.5 }, { dropship_price: 5 }, [other]],
    [8.9, /^2 件起批价 ¥8\.90$/, own, { dropship_price: 5, tiers }, [other]],
    [6.8, /^2 件起批价 ¥6\.80$/, {}, { tiers }, []],
    [6.8, /^2 件起批价 ¥6\.80$/, {}, { tiers }, [sampleSku(['白'])]],
    // The offer's tiers are those of its cheapest SKU.
    [null, /^未读到成本$/, {}, { tiers }, [other]],
    [3, /^1688 页面 SKU 价 ¥3\.00$/, { price: 3 }, {}, [other]],
    // To be asked for.
    [null, /^未读到成本$/, { price: 0 }, {}, []],
    [null, /^未读到成本$/, { price: Number.NaN }, {}, []],
  ];
  for (const [cost, source, fields, offer, others] of cases) {
    const sku = sampleSku(['红'], fields);
    const found = costFor(sampleOffer({ ...offer, skus: [sku, ...others] }), sku);
    assert.equal(found.cost, cost, found.cost_source);
    assert.match(found.cost_source, source);
  }
});
