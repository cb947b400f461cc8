import {
  RUN_COMPLETE,
  RUN_FAILED,
  RUN_PUBLISHED,
  RUN_UNCONFIRMED,
  type RunRecord,
} from '../contract/runs.ts';

const HOUR_MS = 3600 * 1000;
const FIRST_DRAFT = 58_230_011_726;
const FIRST_PRODUCT = 748_200_316_508;

type Ending = Pick<RunRecord, 'stage' | 'status' | 'save_clicked' | 'submit_clicked' | 'error'>;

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
    error: '第3张详情图上传超时',
  },
} satisfies Record<string, Ending>;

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
  return PAST.map(([hoursAgo, store, product_code, ending], index) => {
    const started = time.getTime() - hoursAgo * HOUR_MS;
    const minutes = 2 + (index % 4);
    const { save_clicked, status } = ENDINGS[ending];
    return {
      store,
      product_code,
      ...ENDINGS[ending],
      draft_id: save_clicked ? String(FIRST_DRAFT + index * 1217) : '',
      product_id: status === RUN_PUBLISHED ? String(FIRST_PRODUCT + index * 40_961) : '',
      created_at: new Date(started).toISOString(),
      updated_at: new Date(started + minutes * 60_000).toISOString(),
    };
  });
}
