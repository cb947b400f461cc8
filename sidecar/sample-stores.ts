/*
 * Supplies six sample stores that differ in login, saved identity, terms and required fields. Each
 * platform identity is a constant, used for the saved identity, the current login or both. Only
 * the time of the last login check depends on the argument. The store codes ST01 to ST05 are the
 * ones that the sample runs use.
 */
import type { PlatformIdentity } from '../contract/stores.ts';
import { unixSeconds } from './clock.ts';
import type { Store } from './stores.ts';

/**
 * Serves as saved identity and as login of store 1, so the two match. The same object stands in
 * both places and in the result of every call: replace it, don't change it in place.
 */
const HOUSEHOLD: PlatformIdentity = { platform_id: '615208843', platform_name: '暖屿家居旗舰店' };
const KITCHEN: PlatformIdentity = { platform_id: '628841907', platform_name: '小满厨房生活馆' };
/**
 * Appears only as the login of store 3, whose saved identity is null.
 */
const STORAGE: PlatformIdentity = { platform_id: '640035172', platform_name: '云栖收纳专营店' };
const PETS: PlatformIdentity = { platform_id: '651779260', platform_name: '毛球宠物用品店' };
/**
 * Store 5 has no 店铺后台名称 among its fields, so this name is found only in its identity.
 */
const STATIONERY: PlatformIdentity = { platform_id: '663920418', platform_name: '拾光文具小铺' };
/**
 * Belongs to the one store that is switched off, with 是否启用 set to 否.
 */
const OUTDOORS: PlatformIdentity = { platform_id: '670146835', platform_name: '山野户外装备店' };

/**
 * Shared by all stores but the fifth, which writes its own terms: free shipping from 29 yuan and
 * dispatch within 24 hours.
 */
const TERMS = { 运费模板: '全国包邮（偏远地区除外）', 发货时效: '48小时' };

/**
 * The stores of a small seller. Store 2 needs certificates and has them. Store 3 has no saved identity and requires
 * additional attributes. Until the first login check, nobody is logged in to the stores 4 and 6.
 */
export function sampleStores(time: Date): Store[] {
  // Spread into the stores 1, 2 and 5. Store 3 has a login but neither of these two fields. The
  // day is subtracted in seconds here, not in milliseconds.
  const yesterday = { login_status: '已登录', last_checked: unixSeconds(time) - 24 * 3600 };
  return [
    {
      record_id: 'recstore01',
      name: '暖屿家居',
      fields: { 店铺编号: 'ST01', 店铺后台名称: HOUSEHOLD.platform_name, 是否启用: '是', ...TERMS },
      local_group: '家居',
      platform_identity: HOUSEHOLD,
      logged_in: HOUSEHOLD,
      ...yesterday,
    },
    {
      record_id: 'recstore02',
      name: '小满厨房',
      fields: {
        店铺编号: 'ST02',
        店铺后台名称: KITCHEN.platform_name,
        是否启用: '是',
        ...TERMS,
        资质: '有',
      },
      local_group: '家居',
      platform_identity: KITCHEN,
      logged_in: KITCHEN,
      ...yesterday,
    },
    {
      record_id: 'recstore03',
      name: '云栖收纳',
      fields: {
        店铺编号: 'ST03',
        店铺后台名称: STORAGE.platform_name,
        是否启用: '是',
        ...TERMS,
        必填属性: '产地、执行标准',
      },
      local_group: '家居',
      platform_identity: null,
      logged_in: STORAGE,
    },
    {
      record_id: 'recstore04',
      name: '毛球宠物',
      fields: { 店铺编号: 'ST04', 店铺后台名称: PETS.platform_name, 是否启用: '是', ...TERMS },
      platform_identity: PETS,
      logged_in: null,
    },
    {
      record_id: 'recstore05',
      name: '拾光文具',
      fields: { 店铺编号: 'ST05', 是否启用: '是', 运费模板: '满29元包邮', 发货时效: '24小时' },
      platform_identity: STATIONERY,
      logged_in: STATIONERY,
      on_submission: 'never_answer',
      ...yesterday,
    },
    {
      record_id: 'recstore06',
      name: '山野户外',
      fields: { 店铺编号: 'ST06', 店铺后台名称: OUTDOORS.platform_name, 是否启用: '否', ...TERMS },
      platform_identity: OUTDOORS,
      logged_in: null,
    },
  ];
}
