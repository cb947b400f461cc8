/*
 * Runs focusBuilderField against a small copy of the builder page and checks which element ends up
 * with the focus. Each case passes a section key and a hint, and reads the id of the active
 * element. The cases share one document and run in order: opened sections stay open and a disabled
 * field stays disabled, which the later checks rely on.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { focusBuilderField } from './focus-field.ts';

/**
 * Holds only the ids, labels and data attributes by which the code finds its way. The SKU row
 * repeats data-sku-id on its fields, which keeps them out of the search for ordinary fields.
 */
const PAGE = `
  <div id="builder-edit-target">
    <div class="date-field"><input id="builder-date" aria-label="发布日期"></div>
    <div id="builder-stores" role="group"><input id="disabled-store" type="checkbox" disabled><input id="store" type="checkbox"></div>
  </div>
  <div id="builder-edit-materials">
    <button id="main" data-action-label="添加主图"></button><button id="detail" data-action-label="添加详情图"></button>
    <section aria-label="AI图片"><input id="scene" aria-label="生成内容"></section>
  </div>
  <details id="outer"><div id="builder-edit-category">
    <input id="category" aria-label="一级类目"><input id="category3" aria-label="三级类目">
    <div data-attribute-name="材质"><input id="material"></div>
    <details><div data-attribute-name='a"b'><input id="attribute"></div></details>
    <div data-attribute-name=""><input id="unnamed"></div>
    <div class="attribute-more"><button id="more-attributes"></button></div>
  </div></details>
  <div id="builder-edit-sku"><input id="spec" aria-label="规格一名称"><input id="spec2" aria-label="规格二名称">
    <table><tr id="builder-edit-sku-7" data-sku-id="7">
      <td><input type="checkbox" data-sku-id="7"></td>
      <td><input id="value" data-sku-id="7" data-column="规格一"></td>
      <td><input id="price" data-sku-id="7" data-column="价格"></td>
      <td><button id="image" data-sku-id="7" data-column="图片"></button></td>
    </tr></table>
  </div>`;

test('a hint leads to its field, and opens the sections around it', () => {
  const shown: string[] = [];
  // Records the id of each element that is scrolled to, in place of scrolling.
  Element.prototype.scrollIntoView = function () {
    shown.push(this.id);
  };
  document.body.innerHTML = PAGE;
  const focused = (...[key, hint]: Parameters<typeof focusBuilderField>) => {
    focusBuilderField(key, hint);
    return document.activeElement?.id;
  };
  // The SKU's own name contains 价格, the label of a column. Only the words after the colon may pick
  // the field, or each of these hints would lead to the price.
  const sku = (problem: string) => ({ sku_id: '7', message: `SKU“价格牌”：${problem}` });

  assert.equal(focused('sku', sku('价格必须大于0')), 'price');
  assert.equal(focused('sku', sku('缺少对应图片')), 'image');
  // No column is named here, so the first field of the row is taken.
  assert.equal(focused('sku', sku('规格组合重复')), 'value');
  // There is no row with this id, so the search falls back to the whole SKU section.
  assert.equal(focused('sku', { sku_id: 'gone', message: '' }), 'spec');
  // A value can't be typed before its spec has a name.
  document.querySelector('#value')?.setAttribute('disabled', '');
  // The row's field for 规格一 is disabled now, so the row is passed over for the section, whose
  // first enabled field is the spec's name. This has to come after the check that expects the
  // value field.
  assert.equal(focused('sku', sku('规格一没有填写')), 'spec');
  assert.equal(focused('sku', { message: '规格二名称：没有选择' }), 'spec2');
  assert.equal(focused('target', { message: '发布日期：没有填写' }), 'builder-date');
  // The first store is disabled and is skipped.
  assert.equal(focused('target', { message: '目标店铺：没有选择' }), 'store');
  assert.equal(focused('category', { message: '还没有选择三级类目' }), 'category3');
  assert.equal(focused('category', { message: '属性“材质”：必填，没有填写' }), 'material');
  // The quote in the name does no harm, because names are compared as strings and not put into a
  // selector.
  assert.equal(focused('category', { attribute: 'a"b', message: '' }), 'attribute');
  // No field exists for 产地, so the button that unfolds more attributes gets the focus.
  assert.equal(focused('category', { message: '属性“产地”：必填，没有填写' }), 'more-attributes');
  assert.ok([...document.querySelectorAll('details')].every(section => section.open));
  assert.equal(focused('category', { attribute: 'gone', message: '' }), 'category');
  // An empty name is matched only when the message speaks of attribute names. In the check before,
  // the unnamed cell was left alone.
  assert.equal(focused('category', { attribute: '', message: '有多个属性没有名称' }), 'unnamed');
  // The first field there belongs to the tool that makes an image from the missing one.
  assert.equal(focused('materials', { message: '缺少主图' }), 'main');
  assert.equal(focused('materials', { message: '缺少详情图' }), 'detail');

  assert.equal(shown.at(-1), 'builder-edit-materials');
  // Each call clears the former mark before it sets its own.
  assert.equal(document.querySelectorAll('[data-located]').length, 1);
});
