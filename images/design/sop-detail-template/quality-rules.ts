import type { DetailType } from '../../../contract/images/planned-image.ts';

/** What somebody who checks a finished image compares. */
export const QUALITY_RULES: Readonly<Record<DetailType, string>> = {
  D1: '核对商品名称与主体全貌，数量、颜色、结构与主锚点一致。',
  D2: '逐条对照已采用卖点，文字一字不差、没有遗漏；画面不能增加卖点、数据或效果。',
  D3: '用途文字与已确认用途一字不差；商品只能是真实照片里的那一件，背景里不能再出现商品、文字或其他用途。',
  D4: '对照真实细节素材核对部位、纹理、颜色和接口，不能重画或换成别的部位；文字与已确认细节一字不差。',
  D5: '逐行对照structured.rows和SKU结构化规格、数量、单位，不从外观猜尺寸，不能漏行、串行或改值。',
  D6: '逐条对照已确认步骤及其顺序，不能新增操作、注意事项或效果。',
  D7: '材料名称必须逐字对应确认事实，不能仅凭外观增加材质、结构或性能结论。',
  D8: '仅核对明确包装清单/售后事实，不增加赠品、配件或服务承诺。',
};
