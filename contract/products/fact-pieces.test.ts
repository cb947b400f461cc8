/*
 * Pins how seller texts are cut into pieces that can stand alone, by comparing tables of Chinese
 * and English phrases with exact results. Cutting, splitting a list and accepting a chosen text
 * share the same patterns, so changing one pattern for one case can break cases in the other
 * tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { factPieces, listMembers, says } from './fact-pieces.ts';

test('no piece of a fact says something else than the fact', () => {
  // Blanks cut only what is too long: the line about the 罩子 needs room for 25 characters, over the
  // limit of 20, while "1份蜡 2份油 3滴精油" needs 9.5 and stays whole.
  const cases: [value: unknown, pieces: string[]][] = [
    ['展开箱体\\n扣好底板', ['展开箱体', '扣好底板']],
    ['防水，轻便、不占地、可折叠', ['防水', '轻便、不占地、可折叠']],
    ['红、黄、蓝三色可选', ['红、黄、蓝三色可选']],
    ['红，黄，蓝三色可选，防水', ['红，黄，蓝三色可选', '防水']],
    ['换水，吸便，洗沙三合一', ['换水，吸便，洗沙三合一']],
    ['粗磨、细磨、抛光三个槽位', ['粗磨、细磨、抛光三个槽位']],
    ['挂相框，不适用于墙纸、木板', ['挂相框', '不适用于墙纸、木板']],
    ['不易变形、褪色，柔软', ['不易变形、褪色', '柔软']],
    ['孕妇、儿童禁用', ['孕妇、儿童禁用']],
    ['除墙纸、木板外都能贴', ['除墙纸、木板外都能贴']],
    ['含小麦、花生', ['含小麦、花生']],
    ['防水，但不可浸泡', ['防水，但不可浸泡']],
    ['如需水洗，先拆下内胆，轻便', ['如需水洗，先拆下内胆', '轻便']],
    [
      '承重5公斤（墙纸、木板除外）、主机1台（不含电池）、线1根',
      ['承重5公斤（墙纸、木板除外）', '主机1台（不含电池）', '线1根'],
    ],
    ['Not for wallpaper, wood; easy to cut', ['Not for wallpaper, wood', 'easy to cut']],
    ['3、5米可选，重1,200克', ['3、5米可选', '重1,200克']],
    ['擦净柜板→撕开背胶，贴上去→按住30秒', ['擦净柜板', '撕开背胶，贴上去', '按住30秒']],
    ['1、擦净墙面 2、剪下5、6厘米 3、贴上', ['擦净墙面', '剪下5、6厘米', '贴上']],
    ['①擦净台面，晾干 ②撕膜 ③放24小时', ['擦净台面，晾干', '撕膜', '放24小时']],
    ['1拧开盖子 2倒掉，等3分钟 3装回', ['拧开盖子', '倒掉，等3分钟', '装回']],
    ['1岁 2岁 3岁都能穿', ['1岁 2岁 3岁都能穿']],
    ['1份蜡 2份油 3滴精油', ['1份蜡 2份油 3滴精油']],
    ['●防水 ●耐磨', ['防水', '耐磨']],
    ['（1）擦净台面（2）撕膜', ['擦净台面', '撕膜']],
    ['先开机，再打孔，或者贴双面胶', ['先开机', '再打孔，或者贴双面胶']],
    ['["擦净墙面","贴好后，按压30秒"]', ['擦净墙面', '贴好后，按压30秒']],
    ['[{"防水":"是"}]', []],
    ['110码长44、胸围64；120码长47、胸围64', ['110码长44、胸围64', '120码长47、胸围64']],
    [
      'L衣长66胸围112,XL衣长68胸围116,2XL衣长70胸围120',
      ['L衣长66胸围112', 'XL衣长68胸围116', '2XL衣长70胸围120'],
    ],
    [
      '罩子透明能看风景 两边都有网窗很透气 垫子拆下来能洗',
      ['罩子透明能看风景', '两边都有网窗很透气', '垫子拆下来能洗'],
    ],
    [5, ['5']],
  ];
  for (const [value, pieces] of cases) assert.deepEqual(factPieces(value), pieces);
});

test('a list is taken apart only when each member says by itself what it says there', () => {
  // The third has a long last member, 10 characters after 4, but passes because both members end
  // in a count.
  const apart = [
    '泡水、煲汤、炖肉',
    '无级调光、定时关灯',
    '主机1台、清洁布和说明书各1份',
    '不可漂白、不可烘干',
  ];
  // Each fails for its own reason: single characters, a last member over one character longer than
  // the others, a longer first member, a negation, or a comma.
  const whole = [
    '煎、炒、蒸、煮',
    '客厅、卧室、书房使用',
    '耐高温、低温',
    '无酒精、香精',
    '孕妇、儿童禁用',
    '充电线、说明书各1份',
    '少珠子、断绳子免费补，7天内联系',
  ];
  for (const list of apart) assert.deepEqual(listMembers(list), list.split('、'));
  for (const list of whole) assert.deepEqual(listMembers(list), [list]);
});

test('the seller can choose a member that the program leaves in its list, unless it says something else alone', () => {
  const list = '轻便耐用、防水、可裁剪，适合瓷砖、玻璃';
  for (const text of ['防水', '可裁剪', '玻璃', list]) assert.ok(says(list, text), text);
  // 不出 isn't among the endings that limit earlier members, so 断墨 still stands alone.
  assert.ok(says('断墨、漏墨、写不出来，30天内包换', '断墨'));
  // "防水" fails because members are compared whole, never as part of "不防水".
  const wrong = [
    ['不适用于墙纸、木板', '木板'],
    ['孕妇、儿童禁用', '孕妇'],
    ['不防水', '防水'],
    ['红、黄、蓝三色可选', '黄'],
  ] as const;
  for (const [value, text] of wrong) assert.ok(!says(value, text), text);
});
