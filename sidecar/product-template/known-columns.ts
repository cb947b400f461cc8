import { PHOTO_TYPES } from '../../contract/products/photo-roles.ts';

/** 商品资料模板.xlsx: what its sheets ask for. The file is written from this, and read with it. */

export interface TemplateColumn {
  header: string;
  width: number;
  isNumber?: true;
  explanation: string;
  example: string;
  /** The only words that the column takes. */
  choices?: string[];
}

const PRODUCT_COLUMNS = {
  field: { header: '项目', width: 16, explanation: '可以在下面增加，例如颜色、容量', example: '材质' },
  value: { header: '内容', width: 56, explanation: '写确认无误的内容，没有就留空', example: '高硼硅玻璃' },
  hint: { header: '填写提示', width: 52, explanation: '只作提示，不会读取', example: '' },
} satisfies Record<string, TemplateColumn>;

/** The rows that describe the listing itself. All others become facts. */
export const LISTING_FIELDS = { name: '商品名称', brand: '品牌', description: '商品描述' };

/** The rows that the sheet of the product has from the start, with their hints. */
export const PRODUCT_FIELDS = {
  [LISTING_FIELDS.name]: '买家搜索时会用的名称，例如：玻璃保鲜盒',
  [LISTING_FIELDS.brand]: '没有品牌就留空',
  [LISTING_FIELDS.description]: '几句话介绍商品',
  材质: '',
  产地: '',
  适用场景: '例如：冰箱收纳、上班带饭',
  适用人群: '',
  使用步骤: '',
  包装清单: '买家收到的全部物品',
};

export const SKU_COLUMNS = {
  specification: {
    header: '规格',
    width: 20,
    explanation: '颜色、尺寸或容量，每个规格一行',
    example: '透明 640',
  },
  unit: { header: '单位', width: 10, explanation: '规格数字的单位；规格里已有就留空', example: 'ml' },
  quantity: { header: '装数', width: 10, isNumber: true, explanation: '一份有几个', example: '3' },
  lid: {
    header: '盖型',
    width: 10,
    explanation: '不分盖型就留空',
    example: '带盖',
    choices: ['带盖', '无盖'],
  },
  price: {
    header: '售价',
    width: 11,
    isNumber: true,
    explanation: '一份卖多少元；未定价可留空',
    example: '39.9',
  },
  stock: {
    header: '库存',
    width: 11,
    isNumber: true,
    explanation: '留空按5000；没有货的规格不要写',
    example: '800',
  },
  cost: {
    header: '成本',
    width: 11,
    isNumber: true,
    explanation: '一份的进货成本（元），可留空',
    example: '16.2',
  },
  shipping_fee: {
    header: '运费',
    width: 11,
    isNumber: true,
    explanation: '一份的快递费（元），可留空',
    example: '4.5',
  },
  pricing_factor: {
    header: '加价系数',
    width: 11,
    isNumber: true,
    explanation: '定价时用的倍数，可留空',
    example: '2',
  },
  code: { header: 'SKU编码', width: 18, explanation: '自己的货号，可留空', example: 'BXH-640-3' },
  image_name: {
    header: '图片文件名',
    width: 20,
    explanation: '这个规格的照片，创建商品时一起上传',
    example: '640ml.jpg',
  },
  note: { header: '备注', width: 24, explanation: '只给自己看，可留空', example: '' },
} satisfies Record<string, TemplateColumn>;

export const IMAGE_COLUMNS = {
  file_name: {
    header: '文件名',
    width: 26,
    explanation: '创建商品时一起上传的照片，每张一行',
    example: '正面.jpg',
  },
  type: {
    header: '类型',
    width: 14,
    explanation: '点单元格，从列表选择',
    example: '产品主图',
    choices: Object.keys(PHOTO_TYPES),
  },
  sku_row: {
    header: 'SKU行号',
    width: 22,
    isNumber: true,
    explanation: '只拍了一个规格时，填它在“SKU”表左侧的行号',
    example: '4',
  },
  note: { header: '说明', width: 40, explanation: '照片里要注意什么，可留空', example: '' },
} satisfies Record<string, TemplateColumn>;

export const SHEETS = { 商品: PRODUCT_COLUMNS, SKU: SKU_COLUMNS, 图片: IMAGE_COLUMNS };

/** Examples stand above the headers, where nothing is read. So they never become a product. */
export const EXAMPLE_MARK = '例：';
