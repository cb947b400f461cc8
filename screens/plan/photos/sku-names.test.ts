/*
 * Checks that distinctNames leaves out what the names share and keeps numbers and units whole.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { distinctNames } from './sku-names.ts';

test('SKUs are told apart by what only they have, with whole numbers and units', () => {
  // For 不锈钢1000ml and 不锈钢1200ml the shared start is four characters long, but cutting there would
  // split the number, so it shrinks to three and 1000ml stays whole.
  const cases: [values: string[], names: string[]][] = [
    [
      ['米白色 小号25升', '米白色 大号66升'],
      ['小号25升', '大号66升'],
    ],
    [
      ['莫兰迪雾霾蓝水洗棉 1.5米床四件套', '莫兰迪燕麦色水洗棉 1.8米床四件套'],
      ['雾霾蓝 1.5米', '燕麦色 1.8米'],
    ],
    [
      ['24色铁盒装', '36色铁盒装'],
      ['24色', '36色'],
    ],
    [
      ['不锈钢1000ml', '不锈钢1200ml'],
      ['1000ml', '1200ml'],
    ],
    [
      ['加厚款', '加厚款大号'],
      ['加厚款', '加厚款大号'],
    ],
    [
      ['白色 1.5米', '黑色 1.5米加厚'],
      ['白色 1.5米', '黑色 1.5米加厚'],
    ],
    [
      ['1.5米床四件套', '2.5米床四件套'],
      ['1.5米', '2.5米'],
    ],
    [['红色'], ['红色']],
  ];
  for (const [values, names] of cases) {
    // The value doubles as id, so the values of one case must differ.
    const skus = values.map(value1 => ({ id: value1, value1, value2: '' }));
    assert.deepEqual([...distinctNames(skus).values()], names);
  }
});
