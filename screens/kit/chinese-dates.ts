import dayjs from 'dayjs/esm/index.js';
import 'dayjs/esm/locale/zh-cn.js';

dayjs.locale('zh-cn');

/** Imported everywhere in place of the calendar library, so that its dates are in Chinese. */
export default dayjs;
