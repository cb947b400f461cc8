/*
 * Gives each update phase its text; the Record type makes a phase without one a type error.
 */
import type { UpdatePhase } from '../../../contract/updates.ts';
import { stateLabel } from '../../kit/labels.ts';

export const PHASE_TEXTS: Record<UpdatePhase, string> = {
  idle: '尚未检查更新',
  checking: '正在检查更新',
  current: '已是最新版本',
  available: '有新版本可用',
  downloading: stateLabel('downloading'),
  downloaded: '下载完成，可以安装',
  installing: '正在启动安装程序',
  error: '更新失败',
};
