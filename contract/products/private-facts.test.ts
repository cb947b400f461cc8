/*
 * Checks the word patterns for sellers' private notes from both sides, with wording they must
 * catch and near misses they must let through. The first test runs whole facts through isNote,
 * which also weighs the field name and doubtful wording. The second gives single lines to
 * isForBuyers, which isNote calls as well.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isForBuyers, isNote } from './private-facts.ts';

test('what a seller notes for themselves is told from what speaks for the product', () => {
  // Not every row is caught by its text: under 卖哪 the value names two shops and matches no
  // pattern, so only the field name gives it away.
  const notes = {
    老陈那边: '小号拿41，满50个包邮',
    卖哪: '喵趣家和铲屎官杂货铺',
    退货: '上个月退了7个',
    茶农: '文叔 13692044718',
    上新: '双十一以后涨到79',
    对手: '隔壁卖59的是单镜片',
    群: '老客户便宜10块，别写出来',
    发申通: '3块5一单',
    厂里: '3.8一瓶，两千瓶起3.2',
    河间老周: '小5.2中6.6大8.1',
    圈: '一毛五，坏的下次补',
    活动: '小号可能做到12.9',
    破损: '一百个里大概坏3个，客人拍照就补发',
  };
  const facts = {
    头围: '均码 54-61都能戴',
    采摘时间: '2026年4月份 春茶',
    内胆: '进口316不锈钢',
    适配: '手机iPhone15和16',
    硬度: '9H',
    喷头: '拧一下有喷雾、泡沫、关三档',
    货架高度: '收起来30厘米，每层放50斤',
    边: '2.5D弧边，不割手',
    产地: '西藏那曲',
    厚度: '最薄处0.8毫米',
    款式: '老板椅，可躺可坐',
    送礼: '过年送客户送朋友',
    防护: '自我保护，过热断电',
    颜色来源: '进口色粉',
    旺旺雪饼: '2包',
    返航: '没电自己飞回来',
    后退: '按住红键',
    货箱: '能倾倒',
    载货重量: '80公斤',
    里层: '羊毛七成',
    活动关节: '18处',
    噪音: '夜里隔壁也听不到',
  };
  for (const [field, value] of Object.entries(notes)) assert.ok(isNote({ field, value }), field);
  for (const [field, value] of Object.entries(facts)) assert.ok(!isNote({ field, value }), field);
});

test('no line for buyers has a price, a contact or a remark', () => {
  const hidden = [
    '加微信chenbag88',
    '活动价到月底',
    '0755-8888666 转2',
    '不是真丝，别写真丝',
    '进价32',
    '收的是220一斤',
    '报的28.5',
    '拼单价三块八',
    '档口价另算',
  ];
  // "3进1出" has 进 right before a digit, as a purchase price would, but the 出 after the 1 rules a
  // price out.
  const open = [
    '支持微信支付',
    '价格标签100张',
    '面饼4块',
    '性价比高',
    '不能写在玻璃上',
    '进水50升自动停',
    '特别说明：可水洗',
    'D21一体成型',
    '3进1出，支持4K',
    '灯泡H7一对',
    '送运费险',
    '品名、数量、单价、金额',
    '办公室囤货、追剧',
    '不用说明书就能装',
  ];
  // Comparing whole lists makes a failure show the very lines that slipped through.
  assert.deepEqual(hidden.filter(isForBuyers), []);
  assert.deepEqual(open.filter(isForBuyers), open);
});
