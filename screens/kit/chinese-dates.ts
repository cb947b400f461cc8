import dayjs from 'dayjs/esm/index.js';
import 'dayjs/esm/locale/zh-cn.js';

dayjs.locale('zh-cn');

/** Stands in for the calendar library wherever it is imported, so that whoever brings it has it in Chinese. */
export default dayjs;
