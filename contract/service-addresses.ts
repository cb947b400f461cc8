/** Addresses of outside services. None could be tried yet: when a real page is refused, look here first. */

export const MARKETPLACE = {
  /** Its pages are on these domains and on all hosts below them. */
  domains: ['pinduoduo.com', 'yangkeduo.com'],
  /** Here a page whose path begins like this is a product's when its address has the product's number. */
  productPages: { host: 'mobile.yangkeduo.com', path: '/goods' },
  /** A product with its coupon, as promoters share it. */
  couponPath: '/duo_coupon_landing.html',
  /** Where a store enters a new product. */
  newProductPage: 'https://mms.pinduoduo.com/goods/goods_add/index',
  /** Where stores are managed. Its pages of products aren't those that buyers see. */
  backOffice: 'mms.pinduoduo.com',
  /** Pictures of products are on these domains and on all hosts below them. */
  pictureDomains: ['pddpic.com', 'yangkeduo.com'],
};

/** The wholesale market. */
export const WHOLESALE = {
  /** Its pages are on this domain and on all hosts below it. */
  domain: '1688.com',
  offerPages: 'detail.1688.com',
  /** Results of searches. */
  searchPages: 's.1688.com',
  pictures: 'cbu01.alicdn.com',
  /** Where buyers log in. */
  logins: ['login.1688.com', 'login.taobao.com'],
  /** A login may lead over other pages on these domains, such as a check of the buyer's phone. */
  loginDomains: ['taobao.com', 'alipay.com'],
  start: 'https://www.1688.com/',
};

/** Makes images and texts with the models of the "Seedream" and "Doubao" families. */
export const ARK = {
  address: 'https://ark.cn-beijing.volces.com/api/v3',
  imagesPath: '/images/generations',
  /** Finished images are fetched from hosts below these domains. */
  pictureDomains: ['tos-cn-beijing.volces.com'],
  imagesModel: 'doubao-seedream-5-0-flash-260915',
  imagesProModel: 'doubao-seedream-5-0-pro-260628',
  imagesDocumentation: 'https://www.volcengine.com/docs/ark/image-generation-api?lang=en',
  chatPath: '/chat/completions',
  chatModel: 'doubao-seed-2-1-pro-260915',
};

/** Makes images with the models of the "Jimeng" family. A task is submitted, and then queried until it is done. */
export const JIMENG = {
  address: 'https://visual.volcengineapi.com',
  region: 'cn-north-1',
  service: 'cv',
  version: '2022-08-31',
  submit: 'CVSync2AsyncSubmitTask',
  query: 'CVSync2AsyncGetResult',
  /** Finished images are fetched from hosts below these domains. */
  pictureDomains: ['tos-cn-beijing.volces.com', 'byteimg.com'],
  model: 'jimeng_seedream46_cvtob',
  success: 10_000,
  pending: ['in_queue', 'generating'],
  done: 'done',
  /** There is no picture any more. */
  expired: 'expired',
  /** Nobody knows the task, or only another account does. */
  unknown: 'not_found',
} as const;

/** Keeps the photos from which Jimeng makes an image while it reads them. */
export const OBJECT_STORAGE = {
  service: 'tos',
  hostOf: (bucket: string, region: string) => `${bucket}.tos-${region}.volces.com`,
  /** Stands for the seller's own bucket in the service's examples. */
  exampleBucket: 'bucketname',
};

/** Where the market regulator publishes the advertising law and how it reads it. */
export const ADVERTISING_REGULATOR = 'https://www.samr.gov.cn/ggjgs/';

/**
 * Whether an address leads to one of these domains, or to a host below it, and by nothing but https: a page's answer may name
 * any address.
 */
export function isOnDomains(address: URL | null, domains: string[]): address is URL {
  if (!address) return false;
  const { protocol, username, password, port, hostname } = address;
  if (protocol !== 'https:' || username || password || port) return false;
  return domains.some(domain => hostname === domain || hostname.endsWith(`.${domain}`));
}
