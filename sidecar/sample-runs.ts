/*
 * Turns a fixed table of past runs into run records that end shortly before a given time. Each row
 * of PAST names a store, a product and an ending; the ending supplies stage, status, clicks and
 * error, and TITLES supplies the product's title. The records carry no id, because the caller
 * assigns one when it stores them.
 */
import {
  RUN_COMPLETE,
  RUN_FAILED,
  RUN_PUBLISHED,
  RUN_UNCONFIRMED,
  type RunRecord,
} from '../contract/runs.ts';

const HOUR_MS = 3600 * 1000;
/**
 * The draft number grows by 1217 for each row of PAST, so no two samples share one. The row with
 * index 4 gets 58230016594.
 */
const FIRST_DRAFT = 58_230_011_726;
/**
 * Grows by 40961 for each row: index 4 gets 748200480352. Rows that weren't published leave a gap
 * in the numbers.
 */
const FIRST_PRODUCT = 748_200_316_508;

/**
 * The part of a record that depends only on how the run ended.
 */
type Ending = Pick<RunRecord, 'stage' | 'status' | 'save_clicked' | 'submit_clicked' | 'error'>;

/**
 * The keys are the names that PAST may use. The values must fit together: save_clicked decides
 * whether a run gets a draft id, and only the published status gives it a product id. An
 * unconfirmed run therefore has a draft but no product.
 */
const ENDINGS = {
  published: {
    stage: RUN_COMPLETE,
    status: RUN_PUBLISHED,
    save_clicked: true,
    submit_clicked: true,
    error: '',
  },
  unconfirmed: {
    stage: '提交上架',
    status: RUN_UNCONFIRMED,
    save_clicked: true,
    submit_clicked: true,
    error: '店铺没有确认，请先到店铺后台核对',
  },
  loggedOut: {
    stage: '打开店铺',
    status: RUN_FAILED,
    save_clicked: false,
    submit_clicked: false,
    error: '店铺登录已过期，请重新登录后再上架',
  },
  attributeMissing: {
    stage: '填写资料',
    status: RUN_FAILED,
    save_clicked: false,
    submit_clicked: false,
    error: '必填属性“材质”没有填写',
  },
  uploadStuck: {
    stage: '上传图片',
    status: RUN_FAILED,
    save_clicked: false,
    submit_clicked: false,
    error: '第 3 张详情图上传超时',
  },
} satisfies Record<string, Ending>;

/**
 * Every product code in PAST needs an entry here. Without one, product_title would be undefined.
 */
const TITLES: Readonly<Record<string, string>> = {
  'JJ-2041': '北欧风陶瓷花瓶客厅桌面插花摆件',
  'JJ-2046': '加厚棉麻抱枕套沙发靠垫套不含芯',
  'JJ-2058': '实木相框摆台六寸照片框挂墙两用',
  'JJ-2063': '可水洗圆形地毯卧室床边毯',
  'JJ-2070': '北欧风落地台灯客厅沙发边卧室床头',
  'CF-1107': '高硼硅玻璃保鲜盒密封带饭盒',
  'CF-1112': '不锈钢打蛋器手动家用烘焙搅拌棒',
  'CF-1120': '硅胶隔热手套烤箱微波炉防烫加厚',
  'CF-1126': '竹木砧板双面家用切菜板',
  'CW-5003': '宠物自动饮水机循环过滤静音',
  'CW-5007': '猫抓板瓦楞纸耐磨不掉屑',
  'CW-5016': '狗狗牵引绳胸背带反光小型犬',
  'CW-5021': '猫砂盆半封闭防外溅大号',
  'WJ-4009': '磁吸笔记本可拆卸活页本B5',
  'WJ-4012': '透明文件夹资料册A4插页袋',
  'WJ-4016': '学生直液式走珠笔速干黑色',
  'WJ-4021': '桌面收纳笔筒多格大容量',
  'WJ-4025': '彩色便利贴可撕记事贴纸',
  'SN-3020': '折叠收纳箱家用大容量衣服玩具整理箱',
  'SN-3024': '加厚真空压缩袋被子衣物收纳袋',
};

/** Oldest first. */
const PAST: [hoursAgo: number, store: string, productCode: string, ending: keyof typeof ENDINGS][] = [
  [96.2, 'ST01', 'JJ-2041', 'published'],
  [96, 'ST02', 'JJ-2041', 'published'],
  [95.8, 'ST03', 'JJ-2041', 'published'],
  [95.3, 'ST01', 'JJ-2046', 'uploadStuck'],
  [95.1, 'ST01', 'JJ-2046', 'published'],
  [94.6, 'ST02', 'CF-1107', 'published'],
  [74.9, 'ST04', 'CW-5003', 'loggedOut'],
  [74.2, 'ST04', 'CW-5003', 'published'],
  [73.8, 'ST04', 'CW-5007', 'published'],
  [73.5, 'ST05', 'WJ-4009', 'published'],
  [72.9, 'ST02', 'CF-1112', 'unconfirmed'],
  [50.4, 'ST01', 'JJ-2058', 'published'],
  [50.2, 'ST02', 'JJ-2058', 'published'],
  [50, 'ST03', 'JJ-2058', 'attributeMissing'],
  [49.5, 'ST03', 'JJ-2058', 'published'],
  [48.7, 'ST05', 'WJ-4012', 'published'],
  [48.3, 'ST05', 'WJ-4016', 'published'],
  [26.8, 'ST03', 'SN-3020', 'published'],
  [26.6, 'ST03', 'SN-3024', 'uploadStuck'],
  [26.1, 'ST03', 'SN-3024', 'published'],
  [25.7, 'ST04', 'CW-5016', 'unconfirmed'],
  [25.4, 'ST01', 'JJ-2063', 'published'],
  [25.2, 'ST02', 'JJ-2063', 'published'],
  [24.6, 'ST05', 'WJ-4021', 'published'],
  [4.1, 'ST02', 'CF-1120', 'published'],
  [3.8, 'ST02', 'CF-1126', 'attributeMissing'],
  [3.3, 'ST01', 'JJ-2070', 'published'],
  [3.1, 'ST03', 'JJ-2070', 'published'],
  [2.2, 'ST04', 'CW-5021', 'loggedOut'],
  [1.4, 'ST05', 'WJ-4025', 'unconfirmed'],
];

/** The runs of the last days before the given time. */
export function sampleRuns(time: Date): Omit<RunRecord, 'id'>[] {
  // The index counts all rows, whatever their ending, so inserting a row changes the numbers and
  // durations of those after it.
  return PAST.map(([hoursAgo, store, product_code, ending], index) => {
    // The time is counted back from the argument, so the samples look recent whenever they are
    // made.
    const started = time.getTime() - hoursAgo * HOUR_MS;
    // Runs last 2, 3, 4 or 5 minutes in turn. Starts in PAST lie at least 12 minutes apart, so the
    // order by updated_at is the same as the order by start. The last run starts 84 minutes before
    // the given time and takes 3, so none ends in the future.
    const minutes = 2 + (index % 4);
    const { save_clicked, status } = ENDINGS[ending];
    return {
      store,
      product_code,
      product_title: TITLES[product_code],
      ...ENDINGS[ending],
      draft_id: save_clicked ? String(FIRST_DRAFT + index * 1217) : '',
      product_id: status === RUN_PUBLISHED ? String(FIRST_PRODUCT + index * 40_961) : '',
      created_at: new Date(started).toISOString(),
      updated_at: new Date(started + minutes * 60_000).toISOString(),
    };
  });
}
