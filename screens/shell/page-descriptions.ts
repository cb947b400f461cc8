/*
 * Holds one sentence for each page, which the navigation bar shows in the note beside a menu
 * entry.
 */
import type { PageKey } from '../../contract/pages.ts';

/**
 * The Record type asks for a text for every page key, so a new page doesn't compile until it has
 * one.
 */
export const PAGE_DESCRIPTIONS: Record<PageKey, string> = {
  'new-product': '核对商品资料、文案与图片，完成后进入上架任务',
  'plan-basic': '录入商品并核对类目、属性与规格',
  'plan-copy': '查看当前商品方案的文案状态',
  'plan-images': '规划、制作并验收主图、详情图与SKU图',
  'plan-check': '逐项核对方案，采用后进入商品填写',
  'image-prompt': '把商品资料写成做图的指令，连同照片交给设计师',
  commander: '说出要做的事，由助手规划并执行',
  home: '查看运行概况与执行进度，掌握店铺上架状态',
  stores: '管理店铺分组，核验各店铺的登录',
  'sourcing-1688': '浏览1688货源，挑选商品并批量生成方案',
  builder: '填写商品资料，检查通过后创建上架任务',
  tasks: '批量发布商品、定时上架、智能执行，让店铺运营更高效',
  materials: '按店铺调整商品图片的尺寸和水印，原图不会改变',
  runs: '查询每次上架的结果、商品编号与失败原因',
  marketing: '配置营销方案与商品优惠，管理多店营销任务',
  agent: '说出要做的事，由助手规划并执行',
  settings: '配置连接、模型与界面颜色，管理飞书模板同步',
  version: '查看当前版本，检查并安装更新',
};
